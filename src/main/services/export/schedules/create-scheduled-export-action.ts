/*
 * Turns a run of the scheduler into an export order, waits until that export ends and answers how
 * it went. Input that can't be exported is refused before anything starts: the refusal is told and
 * answered, but not recorded as a run. The end of an accepted export is heard over the event bus
 * and recorded on the schedule. A failed export comes back as an answer with success false, not as
 * an exception.
 */
import { z } from "zod";
import type { ExportAcknowledgment } from "../../../../../shared/exports/export-requests.ts";
import type { CentralEventBus } from "../../../core/event-bus/central-event-bus.ts";
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import { withinTime } from "../../../core/workers/within-time.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { ActionDefinition } from "../../action-registry/action-definition.ts";
import { followEnds } from "../../action-registry/work/follow-ends.ts";
import { MERGE_UNAVAILABLE } from "../merge-unavailable.ts";
import type { ExportOrder } from "../runs/export-order.ts";
import { ExportScheduleActionInputSchema, type LastExecution } from "./export-schedule-input.ts";
import { SCHEDULED_EXPORT_ACTION } from "./export-schedules.ts";
import { findShortfall } from "./find-shortfall.ts";
import type { FoundEntries } from "./lasting-entries.ts";

export interface ScheduledExportParts {
  readonly handleStartExport: (order: ExportOrder) => Promise<ExportAcknowledgment>;
  /** For a schedule that doesn't name its vault. Fails when there is none. */
  readonly findVault: (scheduleId: string) => Promise<string>;
  readonly findEntries: (scheduleId: string, vaultId: string) => Promise<FoundEntries>;
  /** Nobody reads the answer of a schedule. */
  readonly tellRefusal: (order: ExportOrder, reason: string) => Promise<void>;
  readonly recordExecution: (scheduleId: string, lastExecution: LastExecution) => Promise<void>;
  readonly eventBus: Pick<CentralEventBus, "subscribe">;
  readonly logger: NamedLogger;
}

/** What exists of it may be incomplete: then the run says what is missing. */
const InputSchema = z.looseObject({
  exportConfig: ExportScheduleActionInputSchema.shape.exportConfig.partial().optional(),
  mergeConfig: ExportScheduleActionInputSchema.shape.mergeConfig,
  vaultId: ExportScheduleActionInputSchema.shape.vaultId,
  _triggeredBy: z.string().default("cron"),
  _taskId: z.string().optional(),
});
type Input = z.infer<typeof InputSchema>;

const OutputSchema = z.discriminatedUnion("success", [
  z.object({
    success: z.literal(true),
    exportId: z.string(),
    /** What is missing, for people. */
    shortfall: z.string().optional(),
  }),
  z.object({ success: z.literal(false), error: z.string() }),
]);
type Output = z.infer<typeof OutputSchema>;

/** For a schedule that doesn't say what it exports. */
const NAMELESS = "Regular export";

/** Longer than the largest vault takes. Maintenance waits as long for an export that never ends. */
const LONGEST_EXPORT_MS = 12 * 60 * 60_000;

/** The scheduler's way to an export. It ends with the export. */
export function createScheduledExportAction(parts: ScheduledExportParts): ActionDefinition {
  const action: ActionDefinition<Input, Output> = {
    id: SCHEDULED_EXPORT_ACTION,
    name: "Scheduled Export",
    description: "Execute a scheduled export for a datastore (triggered by the background scheduler)",
    domain: "export",
    inputSchema: InputSchema as z.ZodType<Input>,
    outputSchema: OutputSchema,
    surfaces: ["internal"],
    agentExposable: false,
    longRunning: true,
    tags: ["data-export", "scheduling"],
    execute: (input) => runScheduledExport(input, parts),
  };
  return action as ActionDefinition;
}

async function runScheduledExport(input: Input, parts: ScheduledExportParts): Promise<Output> {
  const { exportConfig, _triggeredBy: triggeredBy, _taskId: taskId } = input;
  const { datastoreId, datastoreName, targetFormat = "", outputPath = "" } = exportConfig ?? {};
  const details = { taskId, datastoreId, datastoreName, targetFormat, triggeredBy };
  parts.logger.info("Executing scheduled export", details);
  // Built before the input is checked, so that a refusal can be told with whatever is known. The
  // substitute name serves only there, as findRefusal demands a real one. The input's own
  // triggeredBy goes only into the log.
  const order: ExportOrder = {
    ...exportConfig,
    datastoreId: datastoreId ?? "",
    datastoreName: datastoreName || NAMELESS,
    targetFormat,
    outputPath,
    caller: { type: "scheduler", ...(taskId && { requestId: taskId }) },
    metadata: { scheduleTaskId: taskId, triggeredBy: "schedule" },
  };
  try {
    const refusal = findRefusal(input);
    // Thrown, so that it takes the same way as a failure of findVault or findEntries.
    if (refusal !== undefined) throw new Error(refusal);
    // The schedule's own vault comes first. findVault is asked only when there is none and the
    // task is known.
    const vaultId = input.vaultId ?? (taskId && (await parts.findVault(taskId)));
    const entries = taskId && vaultId ? await parts.findEntries(taskId, vaultId) : {};
    // The found entries are spread after the order, so they replace its fields of the same name.
    // Without await, a rejection would pass the catch below by, so seeThrough answers for its own
    // failures.
    return seeThrough(taskId, parts, { ...order, ...entries, vaultId });
  } catch (error) {
    await parts.tellRefusal(order, messageOf(error));
    return refuse(messageOf(error));
  }
}

function findRefusal({ exportConfig, mergeConfig }: Input): string | undefined {
  if (!exportConfig) return "Missing exportConfig in actionInput";
  if (mergeConfig) return MERGE_UNAVAILABLE;
  if (exportConfig.datastoreId && exportConfig.datastoreName) return undefined;
  return "exportConfig is missing required fields: datastoreId, datastoreName";
}

async function seeThrough(
  taskId: string | undefined,
  { handleStartExport, tellRefusal, recordExecution, eventBus, logger }: ScheduledExportParts,
  order: ExportOrder,
): Promise<Output> {
  // Listening must begin before the export does. One that fails at once could otherwise end before
  // anybody waits for it.
  const ends = followEnds(eventBus);
  // Without a task there is nowhere to keep the outcome. When the recording is rejected, that is
  // only logged, so it can't make a failure of a finished export.
  const record = async (outcome: Omit<LastExecution, "timestamp">) => {
    if (!taskId) return;
    await recordExecution(taskId, { ...outcome, timestamp: Date.now() }).catch((error: unknown) =>
      logger.warn("Failed to update actionInput after scheduled export", { taskId, error }),
    );
  };
  try {
    const { accepted, exportId, message } = await handleStartExport(order);
    // Told but not recorded, so the schedule keeps the outcome of its last real run.
    if (!accepted) {
      const reason = message || "Export was not accepted";
      await tellRefusal(order, reason);
      return refuse(reason);
    }
    logger.info("Scheduled export accepted", { taskId, exportId });
    const expiry = `Export ${exportId} timed out after ${LONGEST_EXPORT_MS}ms`;
    // Twelve hours are 43200000 ms, the number that the expiry text shows. A successful export may
    // still lack files or documents, and the answer then says so.
    const shortfall = findShortfall(await withinTime(LONGEST_EXPORT_MS, expiry, ends.waitFor(exportId)));
    await record({ exportId, success: true });
    logger.info("Scheduled export completed", { taskId, exportId });
    return { success: true, exportId, ...(shortfall && { shortfall }) };
  } catch (error) {
    logger.error("Scheduled export failed", { taskId, error });
    await record({ success: false, error: messageOf(error) });
    return refuse(messageOf(error));
  } finally {
    // Runs on each way out, also after a refusal, so that the listening doesn't outlast the run.
    ends.stop();
  }
}

const refuse = (error: string): Output => ({ success: false, error });
