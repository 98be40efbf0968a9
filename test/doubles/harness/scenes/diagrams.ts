// Scenes whose replies contain diagrams.
import type { Scenes } from './scene';

export const fenced = (source: string): string => `\`\`\`mermaid\n${source}\n\`\`\``;
const prefixed = (prefix: string, text: string): string => text.replace(/^/gm, prefix);

/** One diagram of each type that the renderer has settings for. */
export const DIAGRAMS = {
  flowchart: `flowchart LR
  subgraph page
    A[Composer] --> B{Idle?}
  end
  B -- yes --> C[Send]
  B -- no --> D[(Queue)]`,
  sequence: `sequenceDiagram
  autonumber
  Page->>+Agent: prompt
  loop each chunk
    Agent-->>Page: text
  end
  Note right of Agent: thinks
  Agent->>-Page: done`,
  class: 'classDiagram\n  Store <|-- SessionStore\n  Store : +get(id)\n  SessionStore : +list()',
  state:
    'stateDiagram-v2\n  direction LR\n  [*] --> Idle\n  Idle --> Busy: send\n  Busy --> Idle: done\n  Idle --> [*]',
  er: 'erDiagram\n  PROJECT ||--o{ SESSION : holds\n  SESSION {\n    string id\n    string title\n  }',
  journey: 'journey\n  section Ask\n    Write: 5: Me\n    Wait: 3: Me, Agent\n  section Check\n    Read: 4: Me',
  gantt: `gantt
  dateFormat YYYY-MM-DD
  section Build
    Plan: done, a, 2026-01-05, 3d
    Write: active, b, after a, 5d
  section Ship
    Test: crit, c, after b, 3d
    Release: after c, 2d`,
  pie: 'pie title Time spent\n  "Reading": 45\n  "Thinking": 25\n  "Writing": 18\n  "Waiting": 12',
  mindmap: 'mindmap\n  root((Session))\n    Prompts\n      Images\n    Replies\n    Tools',
  timeline: 'timeline\n  January : Plan\n  February : Build : Test\n  March : Ship',
  gitGraph: 'gitGraph\n  commit\n  branch topic\n  commit\n  checkout main\n  commit\n  merge topic tag: "v1"',
  c4: 'C4Context\n  Person(user, "User")\n  System(app, "Application")\n  Rel(user, app, "Writes to")',
};

export const diagrams: Scenes = {
  diagram: {
    about: 'Shows three diagrams: one by itself, one in a quote and one in a list',
    play: (turn) =>
      turn.say(
        [
          'This is where a prompt goes:',
          fenced(DIAGRAMS.flowchart),
          prefixed('> ', `A session is in one of two states.\n${fenced(DIAGRAMS.state)}`),
          `- The time goes mostly into reading:\n${prefixed('  ', fenced(DIAGRAMS.pie))}\n- The rest is small.`,
          'That is the whole picture.',
        ].join('\n\n'),
      ),
  },
  'all diagrams': {
    about: 'Shows twelve kinds of diagram',
    play: (turn) =>
      turn.say(
        Object.entries(DIAGRAMS)
          .map(([kind, source]) => `### ${kind}\n\n${fenced(source)}`)
          .join('\n\n'),
      ),
  },
  'bad diagrams': {
    about: 'Shows a diagram with a syntax error, and one with links and an image from the web',
    play: (turn) =>
      turn.say(
        [
          'This one cannot be drawn:',
          fenced('flowchart LR\n  A[Open --> B'),
          'This one leads nowhere:',
          fenced(`flowchart LR
  A[Script] --> B[Web] --> C@{ img: "https://example.invalid/seen.png", label: "Image" }
  click A "javascript:alert(1)"
  click B "https://example.invalid/"`),
        ].join('\n\n'),
      ),
  },
};
