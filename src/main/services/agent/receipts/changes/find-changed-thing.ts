import type { ChangedKind } from "../../../../../../shared/agent/agent-change.ts";
import { type PlainRecord, recordOf } from "../../../../../../shared/values.ts";
import { hasText } from "./has-changed-something.ts";

/** Names what was changed in the way in which the receipt does. */
export interface ThingReference {
  readonly kind: ChangedKind | "import";
  /** A row's id, or a GUID. */
  readonly ids: readonly (string | number)[];
  /** As it was called then. */
  readonly name?: string | undefined;
  readonly formerName?: string | undefined;
}

interface Call {
  readonly actionId: string;
  readonly inputs: PlainRecord;
  readonly outputs: PlainRecord;
}

type Finder = (call: Call) => ThingReference;

const findSource: Finder = ({ inputs, outputs }) => {
  const deleted = recordOf(outputs.deletedDatastore);
  return {
    kind: "source",
    ids: idsOf(inputs.id, inputs.datastoreGuid, inputs.datastoreId, outputs.datastoreGuid),
    name: firstText(deleted.name, inputs.newName, inputs.datastoreName),
    formerName: firstText(outputs.oldName, outputs.oldDescription),
  };
};

const findImport: Finder = ({ inputs, outputs }) => ({
  kind: "import",
  ids: idsOf(outputs.importId, outputs.exportId, inputs.datastoreId),
  name: firstText(inputs.datastoreName, recordOf(inputs.datastoreConfig).name),
});

const findSchedule: Finder = ({ inputs, outputs }) => ({
  kind: "schedule",
  ids: idsOf(inputs.taskId, inputs.scheduleId, outputs.scheduleId),
  name: firstText(
    inputs.name,
    recordOf(inputs.datastoreConfig).name,
    recordOf(inputs.datastoreConfig).namePrefix,
  ),
});

const findProject: Finder = ({ inputs, outputs }) => {
  const created = recordOf(outputs.project);
  return {
    kind: "project",
    ids: idsOf(created._id, inputs.projectId),
    name: firstText(created.name, inputs.name, inputs.confirmationName),
  };
};

const findCollection: Finder = ({ inputs, outputs }) => {
  const created = recordOf(outputs.collection);
  return { kind: "collection", ids: idsOf(inputs.collectionId, created._id), name: firstText(created.name) };
};

const findFile: Finder = ({ inputs, outputs }) => {
  const { entryId, logicalPath } = recordOf(outputs.entry);
  return {
    kind: "file",
    ids: idsOf(entryId, inputs.projectId),
    name: firstText(logicalPath, inputs.toPath, inputs.path),
    formerName: firstText(inputs.fromPath),
  };
};

const findEntries: Finder = ({ inputs, outputs }) => {
  const written = Array.isArray(outputs.augmentedBlocks) ? outputs.augmentedBlocks.filter(hasText) : [];
  const asked = Array.isArray(inputs.blockIds) ? inputs.blockIds : [inputs.sourceBlockId, inputs.blockId];
  const ids = written.length > 0 ? written.map(({ sourceBlockId }) => sourceBlockId) : asked;
  return { kind: "entry", ids: idsOf(...ids) };
};

const findFact: Finder = ({ inputs, outputs }) => ({
  kind: "fact",
  ids: idsOf(inputs.recordId, outputs.recordId),
});

const findConversation: Finder = ({ inputs, outputs }) => ({
  kind: "conversation",
  // Whatever conversation the call has named, this one was cleared.
  ids: idsOf(outputs.threadId ?? inputs.threadId, outputs.id),
  name: firstText(outputs.title, inputs.title),
});

const findVault: Finder = ({ inputs, outputs }) => {
  const { id, name } = recordOf(outputs.vault);
  return { kind: "vault", ids: idsOf(id, inputs.vaultId), name: firstText(name, inputs.name) };
};

/** By how the ids of the actions begin. The first that fits counts. */
const FINDERS: readonly (readonly [RegExp, Finder])[] = [
  [/^(?:import\.create\w+Schedule|export\.\w*Schedule|export\.triggerNow|scheduler\.)/, findSchedule],
  [/^(?:import|export)\./, findImport],
  // Of the latter, the one that a file was imported into.
  [/^(?:datastore|filesystem)\./, findSource],
  [/^project\./, findProject],
  [/^collection\./, findCollection],
  [/^fs\.workspace\./, findFile],
  [/^(?:augment\.|vault\.(?:reparseBlocks|revertReparse))/, findEntries],
  [/^memory\.(?:remember|forget)/, findFact],
  [/^agent\.(?:createThread|clearMemory)/, findConversation],
  [/^vault\./, findVault],
];

/** Other actions have changed the entries that they were called with. Some changes concern the whole application. */
export function findChangedThing(call: Call): ThingReference | undefined {
  const find = FINDERS.find(([ids]) => ids.test(call.actionId))?.[1];
  if (find) return find(call);
  const entries = findEntries(call);
  return entries.ids.length > 0 ? entries : undefined;
}

const idsOf = (...values: readonly unknown[]): (string | number)[] => values.filter(isId);

const isId = (value: unknown): value is string | number =>
  typeof value === "number" || (typeof value === "string" && value !== "");

const firstText = (...values: readonly unknown[]): string | undefined =>
  values.find((value): value is string => typeof value === "string" && value !== "");
