import { isRecord } from "../../../../../../../shared/values.ts";
import { countUp } from "../../ai-conversations/tally.ts";
import type { TelegramMessage } from "../export-records.ts";
import { isEmpty, joinText } from "../message-text.ts";
import { senderIdOf, senderNameOf } from "../sender.ts";
import type { TelegramSourceAnalysis } from "./source-analysis.ts";

type Family<Name extends keyof TelegramSourceAnalysis> = TelegramSourceAnalysis[Name];

const isThere = (value: unknown): boolean => value != null;

export function collectTemporal(temporal: Family<"temporal">, { date }: TelegramMessage): void {
  if (!date) return;
  const { earliestMessage, latestMessage } = temporal;
  if (!earliestMessage || date < earliestMessage) temporal.earliestMessage = date;
  if (!latestMessage || date > latestMessage) temporal.latestMessage = date;
  countUp(temporal.messagesByYear, date.slice(0, 4));
  countUp(temporal.messagesByMonth, date.slice(0, 7));
}

export function collectMessageTypes(types: Family<"messageTypes">, message: TelegramMessage): void {
  countUp(types.byType, message.type || "unknown");
  countUp(types.byMediaType, message.media_type);
  countUp(types.byMimeType, message.mime_type);
  if (message.photo) types.withPhoto += 1;
  if (message.file) types.withFile += 1;
  if (message.sticker_emoji) types.withSticker += 1;
  if (isThere(message.duration_seconds)) types.withDuration += 1;
}

export function collectAuthorship(authorship: Family<"authorship">, message: TelegramMessage): void {
  const id = senderIdOf(message);
  const name = senderNameOf(message);
  if (!id && !name) {
    authorship.missingSenderCount += 1;
    return;
  }
  if (id) countUp(authorship.bySenderId, String(id));
  countUp(authorship.bySenderName, name);
  authorship.fromOthersCount += 1;
}

export function collectContentStructure(
  content: Family<"contentStructure">,
  { text }: TelegramMessage,
): void {
  const { length } = joinText(text);
  content.perMessageTextLengths.push(length);
  if (length === 0) content.emptyTextCount += 1;
  if (typeof text === "string") content.plainTextCount += 1;
  if (!Array.isArray(text)) return;
  content.richTextCount += 1;
  for (const part of text) {
    if (!isRecord(part) || !("type" in part)) continue;
    countUp(content.textEntityTypes, String(part.type));
    content.totalTextEntities += 1;
  }
}

export function collectMedia(media: Family<"media">, message: TelegramMessage): void {
  const { photo, file, photo_file_size, file_size, width } = message;
  if (isThere(photo) || isThere(file)) media.messagesWithMedia += 1;
  if (isThere(photo_file_size)) media.photoSizeCount += 1;
  media.totalPhotoBytes += photo_file_size ?? 0;
  if (isThere(file_size)) media.fileSizeCount += 1;
  media.totalFileBytes += file_size ?? 0;
  if (isThere(width)) media.withDimensions += 1;
}

export function collectInteractions(interactions: Family<"interactions">, message: TelegramMessage): void {
  const { reply_to_message_id, forwarded_from, edited, date, reactions } = message;
  if (isThere(reply_to_message_id)) interactions.replyCount += 1;
  if (forwarded_from) interactions.forwardCount += 1;
  countUp(interactions.forwardSources, forwarded_from);
  if (edited) {
    interactions.editedCount += 1;
    countUp(interactions.editedByYear, date?.slice(0, 4));
  }
  if (!reactions?.length) return;
  interactions.messagesWithReactions += 1;
  for (const { emoji, count } of reactions) {
    interactions.totalReactionEntries += count ?? 1;
    countUp(interactions.reactionsByEmoji, emoji ?? "custom_emoji", count ?? 1);
  }
}

export function collectServiceMessages(service: Family<"serviceMessages">, message: TelegramMessage): void {
  if (message.discard_reason) service.discardedCount += 1;
  countUp(service.discardReasons, message.discard_reason);
  if (message.type !== "service") return;
  service.totalServiceMessages += 1;
  countUp(service.byActionType, message.action || "unknown");
  if (message.action === "phone_call") service.phoneCallCount += 1;
  if (message.action === "group_call") service.groupCallCount += 1;
}

export function collectDataQuality(quality: Family<"dataQuality">, message: TelegramMessage): void {
  const { from, actor, from_id, actor_id } = message;
  if (isEmpty(message)) quality.emptyMessageCount += 1;
  if (![from, actor, from_id, actor_id].some(isThere)) quality.missingSenderCount += 1;
  if (!message.date) quality.missingDateCount += 1;
  if (isThere(message.inline_bot_buttons)) quality.withInlineBotButtons += 1;
  if (isThere(message.location_information)) quality.withLocationInfo += 1;
  if (isThere(message.saved_from)) quality.withSavedFrom += 1;
}
