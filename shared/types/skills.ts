// The skills that the user has installed for the agent, as the settings show them.

export interface SkillSummary {
  /** Unique. The skill's folder relative to the skills folder, separated by "/". */
  dirName: string;
  name: string;
  description: string;
  /** When the skill's file was last modified, in epoch milliseconds. */
  updatedAt: number;
  skillFilePath: string;
}

export interface SkillInstallResult {
  /** Names of the installed folders, in order. */
  added: string[];
  errors: { path: string; message: string }[];
}
