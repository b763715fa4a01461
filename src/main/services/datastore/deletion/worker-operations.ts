import { z } from "zod";
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import type { WorkerDbClient } from "../../../database/worker/worker-db-client.ts";
import {
  deleteDatastoreBlockBatch,
  deleteDatastoreGraphFinish,
  deleteDatastoreMetadataPre,
  deleteDatastoreRow,
} from "./worker-deletion-steps.ts";

const TargetSchema = z.object({ datastoreId: z.int(), datastoreGuid: z.string().optional() });
const BatchSchema = z.object({ datastoreId: z.int(), batchSize: z.unknown() });

/** What the utility worker does to delete a datastore, each step by the name under which it is asked for. */
export const DATASTORE_DELETION_OPERATIONS = {
  deleteDatastoreBlockBatch(client: WorkerDbClient, params: unknown, logger: NamedLogger) {
    const { datastoreId, batchSize } = BatchSchema.parse(params);
    return { blocksDeleted: deleteDatastoreBlockBatch(client, datastoreId, batchSize as number, logger) };
  },
  deleteDatastoreGraphFinish,
  deleteDatastoreMetadataPre(client: WorkerDbClient, params: unknown) {
    const { datastoreId, datastoreGuid } = TargetSchema.parse(params);
    deleteDatastoreMetadataPre(client, datastoreId, datastoreGuid);
    return { success: true };
  },
  deleteDatastoreRow(client: WorkerDbClient, params: unknown) {
    deleteDatastoreRow(client, TargetSchema.parse(params).datastoreId);
    return { success: true };
  },
} as const;
