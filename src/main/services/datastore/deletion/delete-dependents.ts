import { setImmediate as afterOtherWork } from "node:timers/promises";
import { findService } from "../../../core/container/find-service.ts";
import { ServiceTokens } from "../../../core/container/service-tokens.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { readInThread } from "../../../database/queries/read-in-thread.ts";
import type { UserVault } from "../../../database/vault/open-user-vault.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { deleteOpenedCopies } from "../../../services/shell/opened-copies.ts";
import { nameAllSources } from "../../augmentation/texts/name-sources.ts";
import { type DerivedText, findTexts, takeTextsAlong } from "../../augmentation/texts/texts-of-source.ts";
import { noteDeletedContent } from "../../context-packages/records/deleted-content.ts";
import type { DatastoreVectors } from "../vectors/datastore-vectors.ts";
import { toPackagedContent } from "./to-packaged-content.ts";

/** A source or a project, by the datastore in which it lies. */
export interface DeletedContent {
  readonly datastore: { readonly _id: number; readonly guid: string };
  /** Only this document of the project, by the number of its root. */
  readonly documentId?: number;
}

interface OwnPart<Result> {
  /** Deletes the entries themselves. It is done together with what is made of them, or nothing is. */
  readonly deleteRows?: (vault: QueryConnection) => Result;
  readonly removeVectors?: DatastoreVectors["cleanupEmbeddingsOfTexts"];
}

/** Taken along within some 10 ms, for which the window stands still. */
const TEXTS_AT_ONCE = 50;

const logger = OTelLoggerFactory.getLogger("kestrune.services.datastore");

/**
 * The one list of what else holds texts of a source, a project or a document: whoever deletes one of them calls this. What
 * lies in the vault's folder is deleted at the next opening or start where that fails, as on a drive that is away.
 */
export async function deleteDependents<Result>(
  vault: UserVault,
  { datastore, documentId }: DeletedContent,
  { deleteRows, removeVectors = removeVectorsOfTexts }: OwnPart<Result> = {},
): Promise<Result | undefined> {
  const origin = { guids: [datastore.guid], documentId };
  const { after } = vault.connect().get<{ after: number }>("SELECT ifnull(max(_id), 0) AS after FROM block")!;
  await nameAllSources(() => vault.connect());
  const texts = await readInThread<DerivedText>(vault.connect(), ...findTexts(origin));
  // Before they go: nothing else tells which vectors are theirs.
  await removeVectors(
    vault.id,
    texts.map(({ uid }) => uid),
  );
  const take = (rows: QueryConnection, taken: readonly DerivedText[]) => {
    const datastoreId = datastore._id;
    noteDeletedContent(rows, toPackagedContent(rows, { datastoreIds: [datastoreId], documentId }, taken));
    takeTextsAlong(rows, taken, { datastoreId, documentId });
  };
  // A source can have very many. It is marked as being deleted, so that whatever interrupts this is taken up again.
  while (!deleteRows && texts.length > TEXTS_AT_ONCE) {
    const some = texts.splice(-TEXTS_AT_ONCE);
    await vault.write((rows) => take(rows, some));
    await afterOtherWork();
  }
  const result = await vault.write((rows) => {
    const newTexts = rows.all<DerivedText>(...findTexts({ ...origin, after }));
    take(rows, [...texts, ...newTexts]);
    return deleteRows?.(rows);
  });
  await attempt(vault, () =>
    findService(ServiceTokens.ContextPackageSubsystem)?.getService().deleteWithContent(vault.id),
  );
  await attempt(vault, () => deleteOpenedCopies(vault.path));
  return result;
}

const removeVectorsOfTexts: DatastoreVectors["cleanupEmbeddingsOfTexts"] = async (...texts) =>
  findService(ServiceTokens.DatastoreSubsystem)?.parts.vectors.cleanupEmbeddingsOfTexts(...texts);

async function attempt({ id: vaultId }: UserVault, work: () => Promise<void> | undefined): Promise<void> {
  try {
    await work();
  } catch (error) {
    logger.warn("Copies of deleted texts stay for now", { vaultId, error: messageOf(error) });
  }
}
