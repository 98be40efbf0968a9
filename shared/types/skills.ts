// The skills that the user has installed for the agent, as the settings show them.

export interface SkillSummary {
  /** The skill's folder below the skills folder, with "/" between the levels; unique. */
  dirName: string;
  name: string;
  description: string;
  /** When the skill's file last changed, in epoch milliseconds. */
  updatedAt: number;
  skillFilePath: string;
}

export interface SkillInstallResult {
  /** The names of the folders that were installed, in order. */
  added: string[];
  errors: { path: string; message: string }[];
}
