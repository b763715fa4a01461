import { NAMELESS_USER } from "../../../../shared/user-data/nameless-user.ts";
import type { User } from "../../../main/services/users/user.ts";

/** What to call the user; empty as long as nobody knows. */
export const nameOf = ({ display_name }: User): string =>
  display_name === NAMELESS_USER.display_name ? "" : (display_name ?? "");
