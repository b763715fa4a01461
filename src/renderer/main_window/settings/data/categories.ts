import type { ClearDataCategory } from "../../../../../shared/user-data/clear-data-categories.ts";

/** What is lost with each kind of data. */
export const CATEGORY_MEANINGS: Readonly<Record<ClearDataCategory, string>> = {
  agents: "What assistants remember and have done, and those that you made yourself",
  vaults:
    "All vaults with everything that you imported, and their files, also those in their inboxes. Vaults that you removed from the list go, too; only their files in folders that you chose stay.",
  userProfile: "Your name, mail address and photo, and what you searched for. All else stays.",
  activityLog: "What ran in the background, and when. The history of your sources and exports stays.",
  cacheAndTemp: "What can be made again at any time. Nothing of yours is lost",
  secretsAndTokens: "Tokens of other services, and your accounts there",
  settingsAndPreferences:
    "What you set on these pages, and all that you have allowed. What you have forbidden, switched off or left out stays so.",
};
