// The animations of the activity line while the agent works, each with its own phrase.

export interface ThinkingFrames {
  /** Shown one after another. */
  frames: readonly string[];
  message: string;
  intervalMs: number;
  /** The font size in pixels at which the characters of this set are drawn 8 to 10 px wide. */
  size: number;
}

const set = (glyphs: string, message: string, size: number, intervalMs = 140): ThinkingFrames => ({
  frames: [...glyphs],
  message,
  intervalMs,
  size,
});

export const COOKING_FRAMES: readonly ThinkingFrames[] = [
  set('|/-\\', 'Thinking it through', 12),
  set('◐◓◑◒', 'Turning it over', 10),
  set('◴◷◶◵', 'Connecting the dots', 10),
  set('⠂⠒⠲⠶', 'Mulling it over', 14, 120),
  set('⠈⠐⠠⠐', 'Piecing it together', 14),
  set('▌▀▐▄', 'Stacking blocks', 8),
  set('·∘○∘', 'Letting it settle', 10, 200),
  set('✶✸✹✺', 'Chasing a spark', 10),
  set('┤┘┴└', 'Following the thread', 9),
  set('◢◣◤◥', 'Turning a corner', 8),
  set('⊶⊷⊶⊷', 'Weighing both sides', 10, 200),
  set('▹▸▹▸', 'Moving ahead', 10, 180),
  set('◇◈◆◈', 'Polishing the edges', 10),
  set('╌┄┈┄', 'Lining things up', 9, 180),
  set('⠁⠃⠇⠧⠷⠿', 'Counting to six', 14),
  set('○◔◑◕●◕', 'Warming up', 10),
  set('·•●●•·', 'Taking a breath', 10),
  set('⣾⣽⣻⢿⡿⣟⣯⣷', 'Untangling knots', 14, 80),
  set('⠋⠙⠹⠸⠼⠴⠦⠧⠇⠏', 'Checking the details', 14, 56),
  set('⡀⣀⣄⣤⣦⣶⣷⣿⣷⣶⣦⣤⣄⣀', 'Gathering momentum', 14, 40),
];

export const COMPACTION_FRAME = set('≣≡▬', 'Compacting', 10);
