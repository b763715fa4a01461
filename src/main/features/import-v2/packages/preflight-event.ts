import { rm } from "node:fs/promises";
import { join } from "node:path";
import type { WorkerDbClient } from "../../../database/worker/worker-db-client.ts";
import type { PipelineContext } from "../framework/pipeline-context.ts";
import { makeDatastoreFolder } from "./make-datastore-folder.ts";
import { type EventWriting, measureEvent } from "./measure-event.ts";
import type { RoomNeed } from "./require-room.ts";
import { explainDenial, runResourcePreflight } from "./resource-preflight.ts";

/**
 * To be called before an event changes the first block: fails when its package couldn't be written to the end. Tells how
 * much room the package takes.
 */
export async function preflightEvent(
  context: PipelineContext,
  vault: WorkerDbClient,
  writing: Omit<EventWriting, "datastoreDir">,
): Promise<RoomNeed> {
  const { vaultPath } = context.executionContext;
  const datastoreGuid = context.refs.datastoreGuid!;
  const datastoreDir = join(vaultPath, "datastores", datastoreGuid);
  await makeDatastoreFolder(context.executionContext, vault, datastoreGuid).catch((error) => {
    throw explainDenial(error, datastoreDir, "Resource preflight: folder denied");
  });
  let ofPackage: RoomNeed = { folder: vaultPath, bytes: 0 };
  await preflightFolder(context, datastoreDir, async () => {
    const needs = await measureEvent(context, vault, { ...writing, datastoreDir });
    ofPackage = needs.ofPackage;
    return [ofPackage, needs.ofDatabase];
  });
  return ofPackage;
}

/** Finds out whether files can be written to a folder, and be moved there from where the import unpacks them. */
export async function preflightFolder(
  { fsApi, importId }: PipelineContext,
  newEventDir: string,
  measureNeeds?: () => Promise<readonly RoomNeed[]>,
): Promise<void> {
  const scratchDir = join(fsApi.getTempDir(), `kestrune-preflight-${importId}`);
  try {
    await runResourcePreflight({ newEventDir, scratchDir, measureNeeds });
  } finally {
    await rm(scratchDir, { recursive: true, force: true }).catch(() => {});
  }
}
