// The type of a scene: what the scripted agent does in a turn, under a name.
import type { Turn } from '../turn';

export interface Scene {
  /** Shown by `/script help`. */
  about: string;
  /**
   * Arguments that make the scene short, for the test that plays all scenes. `$GATE` is replaced by a gate that the
   * test opens after the turn, so that the agent continues by itself.
   */
  briefly?: string;
  /** Only for scenes that last until the user stops them: the text that the agent says afterwards, possibly empty. */
  lastWords?: string;
  play(turn: Turn, args: string[]): Promise<void>;
}
export type Scenes = Record<string, Scene>;

/** Returns a numeric argument, or the fallback if it is missing or invalid. */
export const number = (text: string | undefined, fallback: number): number =>
  text === undefined || !Number.isFinite(Number(text)) ? fallback : Number(text);
