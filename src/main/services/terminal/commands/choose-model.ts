import { createHash } from "node:crypto";
import { ownModelOf } from "../../agent/runs/own-model-of.ts";
import type { TerminalModelOption } from "../bot/terminal-services.ts";
import type { CommandContext } from "./command-context.ts";
import { answerButton, reply, replyWithButtons } from "./reply.ts";
import { findCurrentModel } from "./show-status.ts";

export const MODEL_KEYBOARD_PREFIX = "m";
const MODEL_PREFIX = "m:";
const SAVE_AS_DEFAULT = "m=default";
const CATALOG_FAILURE = "Could not load the model catalog. Please try again.";
/** Telegram refuses a message whose buttons carry or number more. */
const MAX_BUTTON_DATA_BYTES = 64;
const MAX_BUTTONS = 100;

export async function offerModels(context: CommandContext): Promise<void> {
  const options = await loadOptions(context);
  if (!options) return reply(context, CATALOG_FAILURE);
  if (options.length === 0) {
    return reply(context, "No models available. Check your provider configuration.");
  }
  const currentModel = await findCurrentModel(context);
  const buttons = options.map((option) => [
    {
      text: `${option.id === currentModel ? "✓ " : ""}${option.displayName} (${option.provider})`,
      callback_data: toButtonData(option.id),
    },
  ]);
  if (await findChosenModel(context)) {
    buttons.unshift([{ text: "Save as default", callback_data: SAVE_AS_DEFAULT }]);
  }
  for (let start = 0; start < buttons.length; start += MAX_BUTTONS) {
    await replyWithButtons(context, "Select a model:", buttons.slice(start, start + MAX_BUTTONS));
  }
}

export async function takeModel(data: string, context: CommandContext): Promise<void> {
  if (data === SAVE_AS_DEFAULT) return saveAsDefault(context);
  const options = await loadOptions(context);
  if (!options) return answerButton(context, CATALOG_FAILURE);
  const chosen = options.find(({ id }) => toButtonData(id) === data);
  if (!chosen) return answerButton(context, "Model not found.");

  const { threads } = context.deps;
  const former = await threads.findModel(context.sessionKey);
  const wasUsed = await threads.keepModel(context.sessionKey, chosen.id);
  await answerButton(context, `Using ${chosen.displayName} for this chat`);
  const { chatId, messageId } = context.event;
  const lines = [`Model: ${chosen.displayName} (${chosen.provider})`];
  if (wasUsed && chosen.service && !former?.startsWith(`${chosen.provider}/`)) {
    lines.push(`With your next message, ${chosen.service} gets what was said here. /clear begins anew.`);
  }
  await context.dispatch({ kind: "editText", chatId, messageId, text: lines.join("\n") });
}

async function saveAsDefault(context: CommandContext): Promise<void> {
  const { models } = context.deps;
  const chosenModel = await findChosenModel(context);
  if (!chosenModel) return answerButton(context, "Select a model first, then save it as default.");
  if (!models.setConnectionDefaultModel) {
    return answerButton(context, "Saving a default is not available here.");
  }
  await models.setConnectionDefaultModel(chosenModel);
  await answerButton(context, "Saved as the connection default.");
}

/** Programs outside, which may have answered in the window, answer no chats. */
async function findChosenModel({ deps, sessionKey }: CommandContext): Promise<string | undefined> {
  return ownModelOf(await deps.threads.findChosenModel(sessionKey));
}

async function loadOptions({ deps }: CommandContext): Promise<readonly TerminalModelOption[] | undefined> {
  try {
    return await deps.models.getAvailableModels();
  } catch {
    return undefined;
  }
}

/** A long id is known by its hash. */
function toButtonData(modelId: string): string {
  const data = MODEL_PREFIX + modelId;
  if (Buffer.byteLength(data) <= MAX_BUTTON_DATA_BYTES) return data;
  return MODEL_PREFIX + createHash("sha256").update(modelId).digest("base64url");
}
