// What the agent says can be chosen for a session: models, permission modes, slash commands.

export interface ModelInfo {
  modelId: string;
  name: string;
  description?: string;
  /** How the model thinks, as the agent describes it; `virtual` is "auto" for the automatic router. */
  thinking?: { virtual?: string; [field: string]: unknown };
}

export interface PermissionModeInfo {
  id: string;
  name: string;
  description?: string;
}

export interface AvailableCommand {
  name: string;
  description: string;
  [field: string]: unknown;
}
