// The form of a scene: what a turn of the scripted agent does under a name.
import type { Turn } from '../turn';

export interface Scene {
  /** For `/script help`. */
  about: string;
  /**
   * Arguments that make the scene short, for the test that plays all scenes. `$GATE` is replaced by a gate that the test
   * opens after the turn, when the agent is to continue by itself.
   */
  briefly?: string;
  /** Only for a scene that lasts until the user stops it: what the agent still says after that, or an empty text. */
  lastWords?: string;
  play(turn: Turn, args: string[]): Promise<void>;
}
export type Scenes = Record<string, Scene>;

/** A numeric argument, or what is meant without one. */
export const number = (text: string | undefined, fallback: number): number =>
  text === undefined || !Number.isFinite(Number(text)) ? fallback : Number(text);
