import { MODEL_KEYBOARD_PREFIX, offerModels, takeModel } from "./choose-model.ts";
import type { CommandContext } from "./command-context.ts";
import { type CommandHandler, CommandRouter } from "./command-router.ts";
import { answerButton, reply } from "./reply.ts";
import { SEARCH_PREFIX, searchVault, showBlock } from "./search-vault.ts";
import { showStatus } from "./show-status.ts";
import { TERMINAL_COMMANDS } from "./terminal-commands.ts";

const APPROVAL_PREFIX = "c:";
const APPROVE = "a";

/** Knows all commands; whatever else begins with a slash goes to `fallthrough`. */
export function createCommandRouter(fallthrough: CommandHandler): CommandRouter {
  const router = new CommandRouter(fallthrough);
  const { help, status, search, model, clear, debug } = TERMINAL_COMMANDS;
  router.register({ ...help, handler: (context) => showHelp(context, router) });
  router.register({ ...status, handler: showStatus });
  router.register({
    ...search,
    handler: searchVault,
    callbackPrefix: SEARCH_PREFIX,
    callbackHandler: showBlock,
  });
  router.register({
    ...model,
    handler: offerModels,
    callbackPrefix: MODEL_KEYBOARD_PREFIX,
    callbackHandler: takeModel,
  });
  router.register({ ...clear, handler: clearConversation });
  router.register({ ...debug, handler: toggleDebugMode });
  router.registerCallback(APPROVAL_PREFIX, answerApproval);
  return router;
}

async function showHelp(context: CommandContext, router: CommandRouter): Promise<void> {
  const lines = router.getCommands().map(({ example, description }) => `${example} – ${description}`);
  await reply(context, [...lines, "", "Anything else you write goes to the assistant."].join("\n"));
}

async function clearConversation(context: CommandContext): Promise<void> {
  try {
    await context.deps.threads.clearThread(context.sessionKey);
  } catch (error) {
    await reply(context, "The conversation could not be cleared. Please try again.");
    throw error;
  }
  context.updateSession({ threadId: undefined });
  await reply(
    context,
    "Your next message starts a new conversation. The former one is archived in Kestrune.",
  );
}

async function toggleDebugMode(context: CommandContext): Promise<void> {
  const debugMode = !context.getSession().debugMode;
  context.updateSession({ debugMode });
  await reply(context, `Debug mode is ${debugMode ? "ON" : "OFF"}.`);
}

async function answerApproval(data: string, context: CommandContext): Promise<void> {
  const { requestId, isApproved } = readApproval(data);
  const counted = await context.deps.hitlBridge?.handleConfirm(requestId, isApproved);
  if (!counted) return answerButton(context, "This request is no longer open.");
  await answerButton(context, isApproved ? "Approved" : "Denied");
}

function readApproval(data: string): { readonly requestId: string; readonly isApproved: boolean } {
  const answer = data.slice(APPROVAL_PREFIX.length);
  const end = answer.lastIndexOf(":");
  if (end < 0) return { requestId: answer, isApproved: false };
  return { requestId: answer.slice(0, end), isApproved: answer.slice(end + 1) === APPROVE };
}
