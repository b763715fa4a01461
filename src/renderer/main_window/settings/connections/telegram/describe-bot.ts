import type { TerminalStatus } from "../../../../../../shared/terminal/terminal-state.ts";

export type BotCondition = "missing" | "waiting" | "unfinished" | "starting" | "running" | "stopped";

type State = Pick<TerminalStatus, "setupState" | "status">;

export function conditionOf({ setupState, status }: State): BotCondition {
  if (status === "connected") return "running";
  if (setupState === "unconfigured") return "missing";
  if (setupState === "token_only") return status === "connecting" ? "waiting" : "unfinished";
  return status === "connecting" ? "starting" : "stopped";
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
};

export function describeBot(bot: State & Pick<TerminalStatus, "problem" | "isOffline">): string {
  const condition = conditionOf(bot);
  if (bot.isOffline) return "Telegram can’t be reached. The bot goes on as soon as it can.";
  return condition !== "missing" && bot.problem ? `It has ended. ${bot.problem}` : HINTS[condition];
}

/** Why Telegram didn't take a token. */
export function explainRefusal(error: string): string {
  if (/\((?:401|404):/.test(error))
    return "Telegram doesn’t know this token. Copy all of it, and nothing else.";
  if (/Network request/.test(error)) return "Telegram can’t be reached. Check your internet connection.";
  return error;
}
