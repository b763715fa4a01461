import type { z } from "zod";
import { TagEventType } from "../../../../../shared/channels/tags.ts";
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { GraphEventBridge } from "../graph-event-bridge.ts";
import type { ManualTagGraphRefresher } from "./manual-tag-graph-refresher.ts";
import {
  MemberAddedSchema,
  MemberRemovedSchema,
  TagDeletedSchema,
  TagMergedSchema,
  TagUnarchivedSchema,
} from "./tag-events.ts";

export interface TagGraphSubscription {
  readonly eventBus: Pick<GraphEventBridge, "subscribe">;
  readonly refresh: ManualTagGraphRefresher;
  readonly logger: Pick<NamedLogger, "error" | "warn">;
}

/** Answers what ends all of the subscriptions. Refreshes run one after the other, as the events came. */
export function subscribeTagGraphEvents({ eventBus, refresh, logger }: TagGraphSubscription): () => void {
  let last: Promise<unknown> = Promise.resolve();
  const follow = <Payload>(
    type: string,
    label: string,
    schema: z.ZodType<Payload>,
    apply: (payload: Payload) => Promise<unknown>,
  ) =>
    eventBus.subscribe(type, ({ data }) => {
      const { success, data: payload, error } = schema.safeParse(data);
      if (!success) {
        const name = label.startsWith("tag") ? label : `tag ${label}`;
        logger.warn(`Invalid ${name} payload for graph refresh`, { error: error.message });
        return;
      }
      last = last
        .then(() => apply(payload))
        .catch((failure) =>
          logger.error(`Tag graph refresh failed: ${label}`, { error: messageOf(failure) }),
        );
    });
  const subscriptions = [
    follow(TagEventType.MEMBER_ADDED, "member-added", MemberAddedSchema, (event) =>
      refresh.refreshMemberAdded(event),
    ),
    follow(TagEventType.MEMBER_REMOVED, "member-removed", MemberRemovedSchema, (event) =>
      refresh.refreshMemberRemoved(event),
    ),
    follow(TagEventType.TAG_DELETED, "tag-deleted", TagDeletedSchema, (event) =>
      refresh.refreshTagDeleted(event),
    ),
    follow(TagEventType.TAG_ARCHIVED, "tag-archived", TagDeletedSchema, (event) =>
      refresh.refreshTagDeleted(event),
    ),
    follow(TagEventType.TAG_UNARCHIVED, "tag-unarchived", TagUnarchivedSchema, (event) =>
      refresh.refreshTagUnarchived(event),
    ),
    follow(TagEventType.TAG_MERGED, "tag-merged", TagMergedSchema, (event) =>
      refresh.refreshTagMerged(event),
    ),
  ];
  return () => {
    for (const unsubscribe of subscriptions) unsubscribe();
  };
}
