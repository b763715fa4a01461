import type { User } from "../../../main/services/users/user.ts";

/** What the user is called before anybody has said so. */
const NAMELESS = "Default User";

/** What to call the user; empty as long as nobody knows. */
export const nameOf = ({ display_name }: User): string =>
  display_name === NAMELESS ? "" : (display_name ?? "");
