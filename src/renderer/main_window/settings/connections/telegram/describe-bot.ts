/*
 * Turns the status of the Telegram bot into a condition, and the condition into the sentence that
 * the settings show. conditionOf also serves callers that need the condition itself, such as to
 * choose a button. explainRefusal stands apart and works on the error text that came back for a
 * token.
 */
import type { TerminalStatus } from "../../../../../../shared/terminal/terminal-state.ts";

export type BotCondition =
  "missing" | "waiting" | "unfinished" | "starting" | "running" | "stopped" | "refused";

type State = Pick<TerminalStatus, "setupState" | "status" | "problem">;

/**
 * The order of the tests decides. A connected bot is running whatever its setup state, and
 * "connecting" means waiting for the owner with "token_only" but starting once setup is past that.
 * What is left is told apart by the lower-case word "token" in the problem; without a problem it
 * is "stopped".
 */
export function conditionOf({ setupState, status, problem }: State): BotCondition {
  if (status === "connected") return "running";
  if (setupState === "unconfigured") return "missing";
  if (setupState === "token_only") return status === "connecting" ? "waiting" : "unfinished";
  if (status === "connecting") return "starting";
  return problem?.includes("token") ? "refused" : "stopped";
}

const HINTS: Readonly<Record<BotCondition, string>> = {
  missing:
    "Write to your assistant from your phone, and allow there what it asks. You need a bot of your own, which Telegram gives you for free.",
  waiting: "It waits for the code that shows that you are its owner.",
  unfinished: "It doesn’t know yet who its owner is. Set it up again.",
  starting: "Starting",
  running: "It runs as long as Kestrune does, and answers nobody but you.",
  stopped:
    "It doesn’t run. After each start of Kestrune you start it yourself, since its token is locked away.",
  refused: "@BotFather gives you a new one, with which you set it up again.",
};

/**
 * Being offline goes before all else. Otherwise a problem's own text replaces the hint, except for
 * "missing", and only "refused" adds its hint after the problem, since that says how to go on.
 */
export function describeBot(bot: State & Pick<TerminalStatus, "isOffline">): string {
  const condition = conditionOf(bot);
  if (bot.isOffline) return "Telegram can’t be reached. The bot goes on as soon as it can.";
  if (condition === "missing" || !bot.problem) return HINTS[condition];
  return `It has ended. ${bot.problem}${condition === "refused" ? ` ${HINTS.refused}` : ""}`;
}

/** Why Telegram didn't take a token. */
export function explainRefusal(error: string): string {
  // The number counts only between an opening bracket and a colon, as in "(401: Unauthorized)". A
  // 401 elsewhere in the text doesn't match.
  if (/\((?:401|404):/.test(error))
    return "Telegram doesn’t know this token. Copy all of it, and nothing else.";
  if (/Network request/.test(error)) return "Telegram can’t be reached. Check your internet connection.";
  return error;
}
