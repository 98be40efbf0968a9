// The form of a scene: what a turn of the scripted agent does under a name.
import type { Turn } from '../turn';

export interface Scene {
  /** For `/script help`. */
  about: string;
  /**
   * For the test that plays every scene: arguments with which it is soon over. `$GATE` stands for a gate that opens
   * after the turn; then the agent goes on by itself.
   */
  briefly?: string;
  /** For the same test, of a scene that goes on until the user stops it: what it says after that. */
  lastWords?: string;
  play(turn: Turn, args: string[]): Promise<void>;
}
export type Scenes = Record<string, Scene>;

/** A numeric argument, or what is meant without one. */
export const number = (text: string | undefined, fallback: number): number =>
  text === undefined || !Number.isFinite(Number(text)) ? fallback : Number(text);
