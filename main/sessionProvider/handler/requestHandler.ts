// Answers the requests that the agent sends for a session during a turn: permissions, files and terminals.
import fs from 'node:fs/promises';
import path from 'node:path';
import type { PermissionOption } from '@agentclientprotocol/sdk';
import { notStored } from '@/main/core/errors';
import { requireResponsive, requireResponsiveFile } from '@/main/core/responsiveFolder';
import { readLineRange } from '@/main/core/lineRange';
import { createLogger } from '@/main/core/logging';
import { readRegularFile } from '@/main/core/openFile';
import { findPlainDocument } from '@/main/core/openLink';
import { decodeText, encodeText } from '@/main/workspace/mimeTypes';
import { readSubagentSessionLink } from '@/shared/acp/content';
import { extractToolCallParts } from '@/shared/tools/toolContent';
import { permissionToolName } from '@/shared/tools/toolNames';
import { isRecord } from '@/shared/utils/unknownValues';
import type { AcpRequestHandler, PermissionToolCall, TerminalExit } from '../types';
import type { ApprovalPrompt, HandlerHost } from './handlerTypes';
import type { PermissionRequests } from './permissionRequests';
import { MAX_ANSWER_BYTES, type TerminalEntry, type TerminalManager } from './terminalManager';

const log = createLogger('acpHandler.requestHandler');

export interface RequestHandlerDeps {
  permissions: PermissionRequests;
  /** Maps the agent's session id to the application's. A subagent belongs to its parent's session. */
  getSessionId(acpSessionId: string): string | null;
  getSessionCwd(acpSessionId: string): string | null;
  host: HandlerHost;
  terminalManager: TerminalManager;
  onRequestApproval(prompt: ApprovalPrompt): void;
}

export function createRequestHandler(deps: RequestHandlerDeps): AcpRequestHandler {
  const { permissions, host, terminalManager, getSessionId, getSessionCwd } = deps;

  /** Paths are not restricted to the working directory: the agent's own permission rules decide what it may access. */
  async function resolvePath(sessionId: string, file: string, forWriting: boolean): Promise<string> {
    if (/^[A-Za-z]:\\/.test(file)) return file;
    const cwd = getSessionCwd(sessionId);
    if (cwd === null) throw new Error(`Failed to resolve file path: ${sessionId} was not found`);
    const rooted = /^[\\/]/.test(file);
    if (rooted) await requireResponsiveFile(file, cwd);
    // "/tmp" never means a folder of the project, which may have its own "tmp".
    if (file.startsWith('/tmp/') || (rooted && (await host.fs.exists(file)))) return file;
    // When an agent writes "/src/main.ts", it usually means a path in the project.
    const inProject = path.join(cwd, file.replace(/^[\\/]+/, '').replaceAll('\\', '/'));
    await requireResponsiveFile(inProject, cwd);
    // The project has no such folder, so this is a new file elsewhere on the machine.
    if (rooted && forWriting && !(await host.fs.exists(path.dirname(inProject)))) return file;
    return inProject;
  }

  function getTerminal(terminalId: string): TerminalEntry {
    const terminal = terminalManager.get(terminalId);
    if (!terminal) throw new Error(`Terminal ${terminalId} not found`);
    return terminal;
  }

  return {
    onPermissionRequest(sessionId, toolCall, options, presentationSessionId) {
      const prompt = buildPrompt(toolCall, options, getSessionId(presentationSessionId ?? sessionId));
      return permissions.ask(sessionId, { toolCall, options }, prompt, deps.onRequestApproval);
    },

    cancelPermissionRequests: (sessionId, toolCallId) => permissions.cancelSession(sessionId, toolCallId),

    async onReadFile(sessionId, file, line, limit) {
      const first = Math.max(0, (line ?? 1) - 1);
      const text = await readLineRange(await resolvePath(sessionId, file, false), MAX_ANSWER_BYTES, first, limit);
      if (!text) throw new Error('This is more than 10 MB of text. Read fewer lines at a time.');
      return { content: decodeText(text) };
    },

    async onWriteFile(sessionId, file, content) {
      const target = await resolvePath(sessionId, file, true);
      const old = await readRegularFile(target, MAX_ANSWER_BYTES).catch(() => Buffer.alloc(0));
      const bytes = encodeText(content, old);
      // Don't empty the file if the disk is full: an old text that is large or belongs to a snapshot would be lost. If
      // `blocks` is 0, the disk doesn't report its free space.
      const disk = await fs.statfs(target).catch(() => null);
      if (disk?.blocks && disk.bavail * disk.bsize < bytes.length) throw notStored('The file');
      await host.fs.writeFile(target, bytes).catch(async (error: unknown) => {
        // With a quota, the system reports a full disk only after the old text was overwritten, so put that back.
        if (old.length > 0 && old.length < MAX_ANSWER_BYTES) await host.fs.writeFile(target, old).catch(() => {});
        throw error;
      });
      const document = await findPlainDocument(target).catch(() => null);
      if (document) {
        // Don't wait: some programs return only when the user closes the document.
        host.editor.openFile(document).catch((error: unknown) => {
          log.warn('onWriteFile: failed to open editor', error);
        });
      }
      const cwd = getSessionCwd(sessionId);
      if (cwd !== null) host.emit({ type: 'workspaceChanged', cwd });
      return { result: null };
    },

    async onTerminalCreate(sessionId, command, args, env, cwd, outputByteLimit) {
      const directory = cwd ?? getSessionCwd(sessionId);
      if (directory === null) throw new Error(`Failed to create terminal: session ${sessionId} was not found`);
      // Check this first: `spawn` blocks until the new process has entered its folder.
      await requireResponsive(directory);
      const owner = getSessionId(sessionId);
      return {
        terminalId: terminalManager.create(command, { args, env, cwd: directory, outputByteLimit, sessionId: owner }),
      };
    },

    onTerminalOutput(_sessionId, terminalId) {
      const terminal = getTerminal(terminalId);
      const { output, truncated } = terminal;
      return terminal.exitCode === null
        ? { output, truncated }
        : { output, truncated, exitStatus: exitStatus(terminal) };
    },

    onTerminalWaitForExit(_sessionId, terminalId) {
      const terminal = getTerminal(terminalId);
      if (terminal.exitCode !== null) return exitStatus(terminal);
      return new Promise<TerminalExit>((resolve) => terminal.exitResolvers.push(resolve));
    },

    onTerminalKill: (_sessionId, terminalId) => terminalManager.kill(terminalId),
    onTerminalRelease: (_sessionId, terminalId) => terminalManager.release(terminalId),
  };
}

function exitStatus({ exitCode, signal }: TerminalEntry): TerminalExit {
  return { exitCode, ...(signal && { signal }) };
}

function buildPrompt(
  toolCall: PermissionToolCall,
  options: PermissionOption[],
  sessionId: string | null,
): Omit<ApprovalPrompt, 'approvalId'> {
  const toolCallId = toolCall.toolCallId || String(Date.now());
  const args = isRecord(toolCall.rawInput) ? toolCall.rawInput : {};
  const { diffs } = extractToolCallParts(toolCall.content);
  const subagentSessionId = readSubagentSessionLink(toolCall.content);
  return {
    type: 'requestApproval',
    sessionId,
    toolCallId,
    ...(subagentSessionId !== undefined && { subagentSessionId }),
    name: permissionToolName(toolCall),
    args,
    ...(diffs.length > 0 && Object.keys(args).length === 0 && { diffs }),
    options: options.map(({ optionId, kind, name }) => ({ optionId, kind, label: name })),
  };
}
