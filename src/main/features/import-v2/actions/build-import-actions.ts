import { z } from "zod";
import { MCP_READ_PRESET, MCP_WRITE_PRESET } from "../../../../../shared/actions/capability-presets.ts";
import { SCHEDULE_REQUESTS } from "../../../../../shared/imports/schedule-requests.ts";
import type {
  ActionDefinition,
  ActionInvocationContext,
} from "../../../services/action-registry/action-definition.ts";
import { checkActionVaultAccess } from "../../../services/action-registry/check-action-vault-access.ts";
import { mayKnowDatastore } from "../../../services/reading-scope/may-know-datastore.ts";
import { mayKnowTask } from "../../../services/scheduler/may-know-task.ts";
import { ImportInputSchema } from "../orchestration/import-input-schema.ts";
import type { ImportHandlers } from "./import-handlers.ts";

export const IMPORT_DOMAIN = "import";

const READ = { ...MCP_READ_PRESET, tags: ["data-ingestion", "read"] };
const CHANGE = { ...MCP_WRITE_PRESET, tags: ["data-ingestion"], hitl: { agent: "required" } } as const;

const OfDatastoreSchema = z.object({ datastoreId: z.string().min(1) });
const AcknowledgmentSchema = z.looseObject({
  accepted: z.boolean(),
  importId: z.string(),
  message: z.string(),
});
const ScheduleCreationSchema = z.looseObject({ success: z.boolean(), error: z.string().optional() });

const SCHEDULES = [
  { handler: "handleCreateRoamSchedule", id: "import.createRoamSchedule", source: "Roam graphs" },
  { handler: "handleCreateIMessageSchedule", id: "import.createIMessageSchedule", source: "Messages" },
  { handler: "handleCreateFilesystemSchedule", id: "import.createFilesystemSchedule", source: "a folder" },
  { handler: "handleCreateAppleNotesSchedule", id: "import.createAppleNotesSchedule", source: "Apple Notes" },
  { handler: "handleCreateReadwiseSchedule", id: "import.createReadwiseSchedule", source: "Readwise" },
  {
    handler: "handleCreateLocalAiSchedule",
    id: "import.createLocalAiSchedule",
    source: "the conversations of a local AI tool",
  },
] as const;

/** Offers whatever the import subsystem can do. */
export function buildImportActions(imports: ImportHandlers): ActionDefinition[] {
  return [
    define({
      ...CHANGE,
      id: "import.start",
      name: "Start Import",
      description: "Import a source into a new datastore, or into an existing one as an update",
      forPeople: {
        purpose: "Bring in a new source, or what is new in one that is there",
        deed: "Import started",
      },
      longRunning: true,
      inputSchema: ImportInputSchema,
      outputSchema: AcknowledgmentSchema,
      buildApprovalPayload: async (input) => (await import("./tell-import.ts")).tellImport(input),
      execute: async (input, invocation) =>
        imports.handleStartImport({
          ...input,
          vaultId: requireVault(input.vaultId, invocation),
          // Nothing but the application's own automation may read what no person could import.
          importType: "manual",
        }),
    }),
    define({
      ...CHANGE,
      id: "import.cancel",
      name: "Cancel Import",
      description: "Stop an import that waits or runs",
      inputSchema: z.object({ importId: z.string().min(1) }),
      outputSchema: z.object({ success: z.boolean(), message: z.string() }),
      execute: async ({ importId }, invocation) => {
        const { vaultId, datastoreId } = imports.findInput(importId) ?? {};
        const isKnown =
          !vaultId || (await mayKnowTask({ actionInput: { vaultId, datastoreId } }, invocation));
        // What is imported into other vaults isn't there for agents.
        return isKnown
          ? imports.handleCancelImport({ importId })
          : { success: false, message: `Import not found: ${importId}` };
      },
    }),
    define({
      ...READ,
      id: "import.getPlugins",
      name: "List Importers",
      description: "List the kinds of sources that can be imported",
      vaultScoped: false,
      inputSchema: z.object({}),
      outputSchema: z.object({ plugins: z.array(z.looseObject({})) }),
      execute: async () => ({ plugins: (await imports.handleGetPlugins()).map((plugin) => ({ ...plugin })) }),
    }),
    define({
      ...CHANGE,
      id: "import.reprocess",
      name: "Import Datastore Again",
      description: "Import a datastore again from the source that it was made from",
      forPeople: { deed: "Repaired" },
      longRunning: true,
      inputSchema: OfDatastoreSchema,
      outputSchema: AcknowledgmentSchema,
      execute: async (input, invocation) =>
        (await isThere(input, invocation))
          ? imports.handleReprocess(input)
          : { accepted: false, importId: "", message: `Datastore "${input.datastoreId}" not found` },
    }),
    define({
      ...CHANGE,
      id: "import.retryInterrupted",
      name: "Retry Interrupted Import",
      description: "Start an import once more that did not come to its end",
      forPeople: { deed: "Import tried again" },
      longRunning: true,
      inputSchema: OfDatastoreSchema,
      outputSchema: z.looseObject({ ok: z.boolean() }),
      execute: async (input, invocation) =>
        (await isThere(input, invocation))
          ? imports.retryInterruptedImport(input.datastoreId, { triggeredBy: "user" })
          : { ok: false, reason: "not_found" },
    }),
    define({
      ...READ,
      id: "import.getLocalAiSyncStatus",
      name: "Get Local AI Sync Status",
      description: "Tell what the last update of a local AI tool's conversations has done",
      inputSchema: OfDatastoreSchema,
      outputSchema: z.looseObject({}),
      execute: async (input, invocation) => {
        if (await isThere(input, invocation)) {
          return { ...(await imports.handleGetLocalAiSyncStatus(input)) };
        }
        const { buildLocalAiSyncStatusResponse } = await import("../orchestration/local-ai/sync-status.ts");
        return { ...buildLocalAiSyncStatusResponse(() => null) };
      },
    }),
    ...SCHEDULES.map(({ handler, id, source }) =>
      define({
        ...CHANGE,
        id,
        name: `Schedule Imports of ${source}`,
        description: `Keep a datastore up to date with ${source} on a schedule`,
        forPeople: { name: `Schedule imports of ${source}`, deed: "Updates scheduled" },
        inputSchema: SCHEDULE_REQUESTS[handler] as z.ZodType,
        outputSchema: ScheduleCreationSchema,
        execute: async (input, invocation) => ({
          ...(await imports.sources.createSchedule(handler, input, requireVault(undefined, invocation))),
        }),
      }),
    ),
  ];
}

function define<Input, Output>(
  definition: Omit<ActionDefinition<Input, Output>, "domain">,
): ActionDefinition {
  return { vaultScoped: true, ...definition, domain: IMPORT_DOMAIN } as ActionDefinition;
}

/** For agents, only what the caller's own vault has that is open to them. */
const isThere = (
  { datastoreId }: z.infer<typeof OfDatastoreSchema>,
  invocation: ActionInvocationContext,
): Promise<boolean> =>
  mayKnowDatastore(invocation.ctx.environment.activeVaultId ?? "", datastoreId, invocation);

function requireVault(vaultId: string | undefined, invocation: ActionInvocationContext): string | undefined {
  if (checkActionVaultAccess(vaultId, invocation).allowed) {
    return vaultId ?? invocation.ctx.environment.activeVaultId;
  }
  throw new Error(`No access to vault "${vaultId}"`);
}
