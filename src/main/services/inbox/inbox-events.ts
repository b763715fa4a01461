import { InboxEventType } from "../../../../shared/channels/inbox.ts";
import type { PersistableEventMapping } from "../event-store/persistable-event-registry.ts";

interface AnyInboxEvent {
  /** The SHA-256 of the file's content, which ties together all that happens to it. */
  readonly correlationId: string;
}

export interface InboxEventPayloads {
  readonly [InboxEventType.RUN_STARTED]: AnyInboxEvent & { readonly artifactPath: string };
  readonly [InboxEventType.FILE_DETECTED]: AnyInboxEvent & {
    readonly artifactPath: string;
    readonly plugin: string;
  };
  readonly [InboxEventType.DUPLICATE_SKIPPED]: AnyInboxEvent & {
    readonly contentSha256: string;
    readonly artifactPath: string;
  };
  readonly [InboxEventType.UNSUPPORTED_SKIPPED]: AnyInboxEvent & {
    readonly artifactPath: string;
    readonly reason: string;
  };
  readonly [InboxEventType.IMPORT_QUEUED]: AnyInboxEvent & {
    readonly plugin: string;
    readonly datastoreName: string;
  };
  readonly [InboxEventType.IMPORT_COMPLETED]: AnyInboxEvent & {
    readonly datastoreGuid: string;
    readonly plugin: string;
    readonly artifactName: string;
  };
  readonly [InboxEventType.IMPORT_FAILED]: AnyInboxEvent & {
    readonly reason: string;
    readonly artifactName: string;
  };
}

export type PublishInboxEvent = <Type extends keyof InboxEventPayloads>(
  type: Type,
  payload: InboxEventPayloads[Type],
) => void;

/** The first opens an operation in the history, and the four that say how it ended close it. */
export const INBOX_PERSISTABLE_EVENTS: readonly PersistableEventMapping[] = [
  { channel: InboxEventType.RUN_STARTED, domainType: "inbox.run.started" },
  { channel: InboxEventType.FILE_DETECTED, domainType: "inbox.file.detected" },
  { channel: InboxEventType.DUPLICATE_SKIPPED, domainType: "inbox.duplicate.completed" },
  { channel: InboxEventType.UNSUPPORTED_SKIPPED, domainType: "inbox.unsupported.failed" },
  { channel: InboxEventType.IMPORT_QUEUED, domainType: "inbox.import.queued" },
  { channel: InboxEventType.IMPORT_COMPLETED, domainType: "inbox.import.completed" },
  { channel: InboxEventType.IMPORT_FAILED, domainType: "inbox.import.failed" },
];
