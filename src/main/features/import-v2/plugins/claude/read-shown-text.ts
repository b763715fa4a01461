import { readObject } from "../../../../../../shared/reading/read-object.ts";

/** They have letters, questions, recipes and the like shown in the middle of an answer. */
const SHOWING_TOOL = /^(?:message_compose|ask_user_input|\w+_display)_v\d+$/;

/** What the use of such a tool adds to the answer. Empty for all other tools. */
export const readShownText = ({
  name,
  input,
}: {
  readonly name?: unknown;
  readonly input?: unknown;
}): string => (typeof name === "string" && SHOWING_TOOL.test(name) ? readObject(input) : "");
