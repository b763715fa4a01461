/** What a user can have cleared, in the order in which it is done. */
export const CLEAR_DATA_CATEGORIES = [
  "agents",
  "vaults",
  "userProfile",
  "activityLog",
  "cacheAndTemp",
  "secretsAndTokens",
  "settingsAndPreferences",
] as const;

export type ClearDataCategory = (typeof CLEAR_DATA_CATEGORIES)[number];

export const CLEAR_DATA_LABELS: Readonly<Record<ClearDataCategory, string>> = {
  agents: "Agents",
  vaults: "Vaults",
  userProfile: "User Profile",
  activityLog: "Activity Log",
  cacheAndTemp: "Cache and Temporary Files",
  secretsAndTokens: "Secrets and Tokens",
  settingsAndPreferences: "Settings and Preferences",
};
