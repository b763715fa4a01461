/** What is stored of somebody who has told nothing of themselves yet. */
export const NAMELESS_USER = {
  email: "user@localhost",
  first_name: "Default",
  last_name: "User",
  display_name: "Default User",
} as const;
