/*
 * Counts direct and group conversations without keeping their messages. Each conversation is to be
 * handed once to `collectDirect` or `collectGroup`; both feed the same time span, years and count
 * of missing dates. `summarize` then builds the section on direct messages from the private
 * counts, while the public fields are left for the caller to read. `summarizeSizes` stands apart
 * from the class because merging needs it too.
 */
import { computeDistributionStats } from "../../shared/distribution-stats.ts";
import { TimeSpan } from "../../shared/time-span.ts";
import { countUp, type Tally } from "../ai-conversations/tally.ts";
import type { Conversation, DirectMessage } from "./archive-records.ts";
import { twitterDateToIso } from "./archive-time.ts";
import type { XTwitterAnalysis } from "./source-analysis.ts";

/** What can happen in a conversation. */
const EVENT_KEYS = [
  "messageCreate",
  "joinConversation",
  "participantsJoin",
  "participantsLeave",
  "conversationNameUpdate",
] as const;

/** Counts what the conversations of an archive hold, one by one. */
export class MessageAnalysis {
  missingTimestampCount = 0;
  /**
   * Entries of group conversations that hold some known event but no message.
   */
  groupNonMessageEventCount = 0;
  readonly span = new TimeSpan();
  readonly byYear: Tally = {};
  /**
   * While it is undefined, sent and received messages both stay at 0.
   */
  readonly #ownerId: string | undefined;
  readonly #directCounts: number[] = [];
  readonly #groupCounts: number[] = [];
  readonly #participants = new Set<string>();
  readonly #groupSenders = new Set<string>();
  readonly #groupEventTypes: Tally = {};
  readonly #direct = {
    dmSentByOwner: 0,
    dmReceivedByOwner: 0,
    dmWithMedia: 0,
    dmWithUrls: 0,
    dmWithReactions: 0,
  };

  constructor(ownerId: string | undefined) {
    this.#ownerId = ownerId;
  }

  collectDirect({ messages }: Conversation): void {
    // Entries without a message fall away here. A conversation left with none still adds a 0
    // below, and so still counts as a conversation.
    const said = messages.flatMap(({ messageCreate }) => messageCreate ?? []);
    this.#directCounts.push(said.length);
    for (const message of said) {
      this.#collectTime(message);
      this.#collectDirectMessage(message);
    }
  }

  #collectDirectMessage({ senderId, recipientId, mediaUrls, urls, reactions }: DirectMessage): void {
    const counts = this.#direct;
    // Both ends are added, so the owner counts too: a talk between "12" and "34" has 2
    // participants.
    for (const id of [senderId, recipientId]) if (id) this.#participants.add(id);
    if (this.#ownerId !== undefined) {
      // A message that names no sender counts as received.
      counts[senderId === this.#ownerId ? "dmSentByOwner" : "dmReceivedByOwner"] += 1;
    }
    if (mediaUrls?.length) counts.dmWithMedia += 1;
    if (urls?.length) counts.dmWithUrls += 1;
    if (reactions?.length) counts.dmWithReactions += 1;
  }

  collectGroup({ messages }: Conversation): void {
    let messageCount = 0;
    for (const entry of messages) {
      // An entry with two kinds of event counts once for each kind, but only once in
      // `groupNonMessageEventCount`.
      const events = EVENT_KEYS.filter((key) => entry[key] != null);
      for (const event of events) countUp(this.#groupEventTypes, event);
      const { messageCreate } = entry;
      if (!messageCreate) {
        if (events.length > 0) this.groupNonMessageEventCount += 1;
        continue;
      }
      messageCount += 1;
      this.#collectTime(messageCreate);
      if (messageCreate.senderId) this.#groupSenders.add(messageCreate.senderId);
    }
    this.#groupCounts.push(messageCount);
  }

  #collectTime({ createdAt }: DirectMessage): void {
    // Only an absent or empty date counts as missing. One that can't be turned into a time is
    // merely left out of the span and the years.
    if (!createdAt) this.missingTimestampCount += 1;
    const time = twitterDateToIso(createdAt);
    if (!time) return;
    this.span.add(time);
    // The year leads the ISO text: "2020-05-01T10:00:00.000Z" counts for "2020".
    countUp(this.byYear, time.slice(0, 4));
  }

  /**
   * The lists and the event tally are handed out as they are, not copied, so collecting afterwards
   * would change a summary already given.
   */
  summarize(): XTwitterAnalysis["directMessages"] {
    return {
      dmConversationCount: this.#directCounts.length,
      groupConversationCount: this.#groupCounts.length,
      totalDMMessages: sumOf(this.#directCounts),
      totalGroupMessages: sumOf(this.#groupCounts),
      ...this.#direct,
      uniqueDMParticipants: this.#participants.size,
      ...summarizeSizes(this.#directCounts, this.#groupCounts),
      groupEventTypes: this.#groupEventTypes,
      uniqueGroupSenders: this.#groupSenders.size,
    };
  }
}

export const summarizeSizes = (direct: number[], group: number[]) => ({
  dmConversationSizeStats: computeDistributionStats(direct),
  perDMConversationMessageCounts: direct,
  groupConversationSizeStats: computeDistributionStats(group),
  perGroupConversationMessageCounts: group,
});

/**
 * Starting from 0 lets an archive without conversations sum to 0 instead of throwing.
 */
const sumOf = (counts: readonly number[]): number => counts.reduce((sum, count) => sum + count, 0);
