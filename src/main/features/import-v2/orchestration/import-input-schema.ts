import { z } from "zod";
import type { ImportInput } from "../../../../../shared/imports/import-input.ts";
import { isRecord } from "../../../../../shared/values.ts";

/**
 * What anybody may send to have something imported. A datastore is parsed anew without any source. A person's consent
 * to deletions comes on a way of its own, which agents and schedules don't have. Built at the first use.
 */
export const ImportInputSchema = z.lazy(() =>
  z.preprocess(
    (request) =>
      isRecord(request) && request.forceReparse === true
        ? { ...request, source: { type: "data", data: {} } }
        : request,
    describeRequest(),
  ),
);

function describeRequest() {
  return z.object({
    vaultId: z.string().optional(),
    datasourceName: z.string(),
    datastoreName: z.string(),
    datastoreDescription: z.string(),
    datastoreId: z
      .string()
      .optional()
      .describe(
        "The datastore to update, by its guid or its number. A newer export of the same thing needs it, or becomes a source of its own",
      ),
    importType: z.enum(["manual", "auto"]),
    source: describeSource(),
    pluginConfig: z.record(z.string(), z.unknown()).optional(),
    delimiters: z.unknown().optional(),
    forceReparse: z.boolean().optional(),
    regionScope: z.object({ rootId: z.int() }).optional(),
    datastoreMode: z.literal("per-file").optional(),
    perFileNames: z.array(z.string()).optional(),
    metadata: describeMetadata().optional(),
  }) satisfies z.ZodType<unknown, ImportInput>;
}

function describeSource() {
  const file = z.object({
    path: z.string().min(1, "The source needs a path"),
    name: z.string(),
    size: z.number().nonnegative(),
    mimeType: z.string().optional(),
  });
  return z.discriminatedUnion("type", [
    file.extend({ type: z.literal("file") }),
    z.object({ type: z.literal("files"), files: z.array(file) }),
    z.object({
      type: z.literal("directory"),
      path: z.string().min(1, "The source needs a path"),
      recursive: z.boolean().optional(),
      includePatterns: z.array(z.string()).optional(),
      excludePatterns: z.array(z.string()).optional(),
    }),
    z.object({ type: z.literal("data"), data: z.unknown(), sourceId: z.string().optional() }),
  ]);
}

function describeMetadata() {
  return z.looseObject({
    scheduleTaskId: z.string().optional(),
    trigger: z.string().optional(),
    sourceEventSequence: z.int().optional(),
    batchId: z.string().optional(),
    batchIndex: z.int().optional(),
    batchTotal: z.int().optional(),
    resolvedDatastoreNumericId: z.int().optional(),
    resolvedDatastoreGuid: z.string().optional(),
    resolvedDatastoreName: z.string().optional(),
    triggeredBy: z.string().optional(),
    retryCount: z.int().optional(),
    originalDatasourceName: z.string().optional(),
    originalSourceUri: z.string().optional(),
    joins: z.array(z.string()).optional(),
    inboxDispatched: z.boolean().optional(),
    leftOut: z.array(z.object({ name: z.string(), reason: z.string(), fileCount: z.int() })).optional(),
  });
}
