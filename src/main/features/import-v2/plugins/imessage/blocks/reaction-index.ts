import type { HandleRow, MessageRow } from "../messages-rows.ts";
import {
  EMOJI_CODES,
  isReactionCode,
  isRemovalType,
  parseAssociatedMessageGuid,
  removalToAddType,
  resolveReactionType,
} from "./reaction-codes.ts";

export interface IMessageReaction {
  readonly type: string;
  readonly associatedMessageType: number;
  readonly targetGuid: string;
  /** Which part of the message, where its pictures and texts can be told apart. */
  readonly targetPart?: number;
  /** "me" for the user. */
  readonly sender: string;
  readonly senderName?: string;
  /** As the database has it. */
  readonly timestamp: number;
  /** It was taken back. */
  readonly removed: boolean;
  readonly emoji?: string;
}

export interface ReactionRow
  extends Pick<MessageRow, "associated_message_guid" | "associated_message_type" | "is_from_me" | "date"> {
  readonly associated_message_emoji: string | null;
  readonly handle_id: number | string | null;
}

export type ReactionIndex = Map<string, IMessageReaction[]>;

/** Whether a row says something about another message, instead of being one. */
export const isReactionRow = (
  row: Pick<ReactionRow, "associated_message_guid" | "associated_message_type">,
): boolean =>
  isReactionCode(row.associated_message_type) &&
  parseAssociatedMessageGuid(row.associated_message_guid) !== undefined;

/** The reactions by the message that they are on, oldest first. */
export function buildReactionIndex(
  rows: Iterable<ReactionRow>,
  handleMap: ReadonlyMap<number, HandleRow>,
): ReactionIndex {
  const index: ReactionIndex = new Map();
  const removals: IMessageReaction[] = [];
  const listOf = (guid: string) => {
    const known = index.get(guid);
    if (known) return known;
    const list: IMessageReaction[] = [];
    index.set(guid, list);
    return list;
  };
  for (const row of rows) {
    const reaction = readReaction(row, handleMap);
    if (!reaction) continue;
    if (reaction.removed) removals.push(reaction);
    else listOf(reaction.targetGuid).push(reaction);
  }
  for (const removal of removals) takeBack(listOf(removal.targetGuid), removal);
  for (const reactions of index.values()) reactions.sort((one, other) => one.timestamp - other.timestamp);
  return index;
}

function readReaction(
  row: ReactionRow,
  handleMap: ReadonlyMap<number, HandleRow>,
): IMessageReaction | undefined {
  const code = row.associated_message_type;
  const target = parseAssociatedMessageGuid(row.associated_message_guid);
  if (!isReactionCode(code) || !target) return undefined;
  const { handle_id, associated_message_emoji: emoji } = row;
  const isOwn = row.is_from_me === 1;
  // The user's own bear the number of whom the chat is with.
  const senderName = isOwn || typeof handle_id !== "number" ? undefined : handleMap.get(handle_id)?.id;
  return {
    type: resolveReactionType(code),
    associatedMessageType: code,
    ...target,
    sender: isOwn ? "me" : (senderName ?? String(handle_id ?? "unknown")),
    ...(senderName !== undefined && { senderName }),
    timestamp: row.date ?? 0,
    removed: isRemovalType(code),
    ...(emoji && EMOJI_CODES.includes(code) && { emoji }),
  };
}

function takeBack(reactions: IMessageReaction[], removal: IMessageReaction): void {
  const taken = removalToAddType(removal.associatedMessageType);
  const index = reactions.findIndex(
    (each) =>
      !each.removed &&
      each.associatedMessageType === taken &&
      each.sender === removal.sender &&
      each.targetPart === removal.targetPart &&
      each.emoji === removal.emoji,
  );
  if (index === -1) reactions.push(removal);
  else reactions[index] = { ...reactions[index]!, removed: true };
}
