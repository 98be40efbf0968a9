// What the activity line shows while the agent works: small turning signs, each with a phrase of its own.

export interface ThinkingFrames {
  /** Shown in turn, one character at a time. */
  frames: readonly string[];
  message: string;
  intervalMs: number;
}

const set = (glyphs: string, message: string, intervalMs = 140): ThinkingFrames => ({
  frames: [...glyphs],
  message,
  intervalMs,
});

export const COOKING_FRAMES: readonly ThinkingFrames[] = [
  set('|/-\\', 'Thinking it through'),
  set('◐◓◑◒', 'Turning it over'),
  set('◴◷◶◵', 'Connecting the dots'),
  set('◜◝◞◟', 'Mulling it over', 120),
  set('▖▘▝▗', 'Putting pieces together'),
  set('▌▀▐▄', 'Stacking blocks'),
  set('·∘○∘', 'Letting it settle', 200),
  set('✶✸✹✺', 'Chasing a spark'),
  set('┤┘┴└', 'Following the thread'),
  set('◢◣◤◥', 'Rounding corners'),
  set('⊶⊷⊶⊷', 'Weighing both sides', 200),
  set('▹▸▹▸', 'Stepping ahead', 180),
  set('◇◈◆◈', 'Polishing the edges'),
  set('╌┄┈┄', 'Reading between lines', 180),
  set('⠁⠃⠇⠧⠷⠿', 'Counting to six'),
  set('○◔◑◕●◕', 'Warming up'),
  set('·•●●•·', 'Taking a breath'),
  set('⣾⣽⣻⢿⡿⣟⣯⣷', 'Untangling knots', 80),
  set('⠋⠙⠹⠸⠼⠴⠦⠧⠇⠏', 'Minding the details', 56),
  set('▁▂▃▄▅▆▇█▇▆▅▄▃▂', 'Gathering momentum', 40),
];

export const COMPACTION_FRAME = set('≣≡▬', 'Compacting');
