/*
 * Declares which published events are stored and under which name, as plain data without any logic
 * of registration. Each subsystem has its own list of pairs from `channel` to `domainType`, and
 * the exported list joins them in a fixed order. The relation is many to one: different channels
 * may lead to the same stored name, so a reader of stored events can't tell from the name alone
 * which channel an event came through.
 */
import { CollectionEventType } from "../../../../shared/channels/collections.ts";
import { ImportRunEventType, ImportV2EventType } from "../../../../shared/channels/import.ts";
import { LocalUtilityEventType } from "../../../../shared/channels/local-utility.ts";
import { TerminalEvent } from "../../../../shared/channels/terminal.ts";
import { VaultEventType, VaultRendererChannel } from "../../../../shared/channels/vault.ts";
import type { PersistableEventMapping } from "./persistable-event-registry.ts";

/**
 * `readonly` makes the compiler refuse changes to a list, which matters because the exported one
 * is shared by all that import it.
 */
type Mappings = readonly PersistableEventMapping[];

/**
 * Two sets of channels meet here. `IMPORT_COMPLETED` and `OPERATION_COMPLETED` both become
 * "import.completed", and the same holds for failed imports and for completed and failed updates.
 * Whoever counts stored events by name counts both sources together.
 */
const IMPORT_V2_PERSISTABLE_EVENTS: Mappings = [
  { channel: ImportRunEventType.IMPORT_STARTED, domainType: "import.started" },
  { channel: ImportRunEventType.IMPORT_COMPLETED, domainType: "import.completed" },
  { channel: ImportRunEventType.IMPORT_FAILED, domainType: "import.failed" },
  { channel: ImportRunEventType.IMPORT_CANCELLED, domainType: "import.cancelled" },
  { channel: ImportRunEventType.IMPORT_PROGRESS, domainType: "import.progress" },
  { channel: ImportV2EventType.SUSPENDED, domainType: "import.suspended" },
  { channel: ImportV2EventType.RESUMED, domainType: "import.resumed" },
  { channel: ImportV2EventType.RECOVERY_SCAN_COMPLETE, domainType: "import.recovery_scan_complete" },
  { channel: ImportRunEventType.UPDATE_STARTED, domainType: "update.started" },
  { channel: ImportRunEventType.UPDATE_COMPLETED, domainType: "update.completed" },
  { channel: ImportRunEventType.UPDATE_FAILED, domainType: "update.failed" },
  { channel: ImportRunEventType.REPARSE_STARTED, domainType: "reparse.started" },
  { channel: ImportRunEventType.REPARSE_COMPLETED, domainType: "reparse.completed" },
  { channel: ImportRunEventType.REPARSE_FAILED, domainType: "reparse.failed" },
  { channel: ImportRunEventType.REPARSE_CANCELLED, domainType: "reparse.cancelled" },
  { channel: ImportV2EventType.OPERATION_COMPLETED, domainType: "import.completed" },
  { channel: ImportV2EventType.OPERATION_FAILED, domainType: "import.failed" },
  { channel: ImportV2EventType.UPDATE_OPERATION_COMPLETED, domainType: "update.completed" },
  { channel: ImportV2EventType.UPDATE_OPERATION_FAILED, domainType: "update.failed" },
];

/**
 * Stored names don't always follow the constants: `VAULT_SELECTED` is kept as "vault.opened". One
 * channel comes from `VaultRendererChannel`, the others from `VaultEventType`.
 */
const VAULT_PERSISTABLE_EVENTS: Mappings = [
  { channel: VaultEventType.VAULT_SELECTED, domainType: "vault.opened" },
  { channel: VaultRendererChannel.VAULT_UPDATES, domainType: "vault.updated" },
  { channel: VaultEventType.VAULT_RENAMED, domainType: "vault.renamed" },
  { channel: VaultEventType.VAULT_DELETED, domainType: "vault.deleted" },
  { channel: VaultEventType.REHYDRATION_COMPLETED, domainType: "vault.rehydrate.completed" },
  { channel: VaultEventType.REHYDRATION_FAILED, domainType: "vault.rehydrate.failed" },
];

/**
 * The two message channels are written out as strings, so a change to the name on the publishing
 * side has to be repeated here by hand.
 */
const TERMINAL_PERSISTABLE_EVENTS: Mappings = [
  { channel: TerminalEvent.CONNECTED, domainType: "terminal.connected" },
  { channel: TerminalEvent.DISCONNECTED, domainType: "terminal.disconnected" },
  { channel: "terminal:message-received", domainType: "terminal.message.received" },
  { channel: "terminal:message-sent", domainType: "terminal.message.sent" },
];

/**
 * What the channels call a block is stored as an item of the collection, so `BLOCK_ADDED` becomes
 * "collection.item.added".
 */
const COLLECTION_PERSISTABLE_EVENTS: Mappings = [
  { channel: CollectionEventType.COLLECTION_CREATED, domainType: "collection.created" },
  { channel: CollectionEventType.BLOCK_ADDED, domainType: "collection.item.added" },
  { channel: CollectionEventType.BLOCK_REMOVED, domainType: "collection.item.removed" },
  { channel: CollectionEventType.BLOCK_TOMBSTONED, domainType: "collection.item.tombstoned" },
  { channel: CollectionEventType.COLLECTION_RESOLVED, domainType: "collection.resolved" },
  { channel: CollectionEventType.COLLECTION_MATERIALIZED, domainType: "collection.materialized" },
];

/**
 * Turns "import.started" into a pair with that name on both sides. The list below uses it for all
 * entries but "schedule.fired", which is stored as "schedule.started" and therefore stands between
 * the two mapped groups. Since the values of `LocalUtilityEventType` are spread into the second
 * group, a member added to that type is stored without a change here.
 */
const underOwnName = (channel: string): PersistableEventMapping => ({ channel, domainType: channel });

/** Events that are published under the very names by which they are stored. */
const DOT_NATIVE_PERSISTABLE_EVENTS: Mappings = [
  ...[
    "import.started",
    "import.completed",
    "import.failed",
    "import.job-snapshot",
    "import.stage.completed",
    "import.stage.started",
    "update.started",
    "update.completed",
    "update.failed",
    "schedule.registered",
  ].map(underOwnName),
  { channel: "schedule.fired", domainType: "schedule.started" },
  ...[
    "schedule.completed",
    "reparse.started",
    "reparse.completed",
    "reparse.failed",
    "terminal.connected",
    "vault.updated",
    "vault.opened",
    ...Object.values(LocalUtilityEventType),
  ].map(underOwnName),
];

/** What is stored whichever subsystems run. The others add their own lists. */
export const BUILTIN_PERSISTABLE_EVENTS: Mappings = [
  ...IMPORT_V2_PERSISTABLE_EVENTS,
  ...VAULT_PERSISTABLE_EVENTS,
  ...TERMINAL_PERSISTABLE_EVENTS,
  ...COLLECTION_PERSISTABLE_EVENTS,
  ...DOT_NATIVE_PERSISTABLE_EVENTS,
];
