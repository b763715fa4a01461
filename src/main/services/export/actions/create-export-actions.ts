/*
 * Defines what callers can do with exports and their schedules, as a layer of checks in front of
 * the handlers that do the work. An action first settles whether its caller may know the datastore
 * or the target, and only then calls a handler; a refusal comes back as an ordinary outcome
 * without success. The approval cards make the same checks but throw ImpossibleCallError, so that
 * nobody is asked to approve a call that would be refused anyway. Execution doesn't rely on the
 * card and checks again.
 */
import { randomUUID } from "node:crypto";
import type { ApprovalFact, ApprovalText } from "../../../../../shared/actions/approval-payload.ts";
import {
  MCP_DESTRUCTIVE_PRESET,
  MCP_WRITE_PRESET,
} from "../../../../../shared/actions/capability-presets.ts";
import {
  EXPORT_FORMATS,
  FORMAT_LABELS,
  labelFormat,
  SOURCE_FORMAT,
} from "../../../../../shared/exports/export-format.ts";
import {
  type ExportAcknowledgment,
  type ExportOutcome,
  type ExportStartRequest,
  exportAcknowledgmentSchema,
  exportOutcomeSchema,
  exportStartRequestSchema,
  ofExportSchema,
} from "../../../../../shared/exports/export-requests.ts";
import {
  type CreatedExportSchedule,
  type CreateExportScheduleRequest,
  createdExportScheduleSchema,
  createExportScheduleSchema,
  type OfExportSchedule,
  ofExportScheduleSchema,
} from "../../../../../shared/exports/export-schedules.ts";
import { recordOf } from "../../../../../shared/values.ts";
import { rejectOnAbort } from "../../../libs/reject-on-abort.ts";
import type { ActionDefinition, ActionInvocationContext } from "../../action-registry/action-definition.ts";
import { actsForAnAgent } from "../../action-registry/gates/acts-for-an-agent.ts";
import { ImpossibleCallError } from "../../action-registry/impossible-call-error.ts";
import { summarizeInput } from "../../action-registry/summarize-input.ts";
import type { EventSource } from "../../action-registry/work/follow-ends.ts";
import { startAndTellEnd, tellEnd } from "../../action-registry/work/tell-end.ts";
import { prepareOutputFolder } from "../output-folder.ts";
import type { ExportOrder } from "../runs/export-order.ts";
import { findShortfall, tellShortfall } from "../schedules/find-shortfall.ts";
import {
  callerTypeOf,
  type DatastoreLookups,
  type ExportTarget,
  mayChange,
  nameSource,
} from "./export-access.ts";

/**
 * What the actions need from the export service. Undefined from a find method isn't a refusal:
 * mayChange lets it pass, so the handler that follows has to answer for an unknown id itself.
 */
export interface ExportActionHandlers {
  /**
   * Resolves with an acknowledgment. How the export ends is learned from the event bus.
   */
  handleStartExport(order: ExportOrder): Promise<ExportAcknowledgment>;
  /** What a running export is about. */
  findExport(exportId: string): ExportTarget | undefined;
  handleCancelExport(request: { readonly exportId: string }): Promise<ExportOutcome>;
  findSchedule(scheduleId: string): ExportTarget | undefined;
  /** Exports from the vault that is named, or else from the open one. Names only sources that the caller may know. */
  handleCreateExportSchedule(
    request: CreateExportScheduleRequest,
    vaultId: string | undefined,
    mayName: (datastoreGuid: string) => Promise<boolean>,
  ): Promise<CreatedExportSchedule>;
  handleDeleteExportSchedule(request: OfExportSchedule): Promise<ExportOutcome>;
  /**
   * For callers that don't act for an agent; runExportNow serves those that do.
   */
  handleTriggerExportNow(request: OfExportSchedule): Promise<ExportOutcome>;
  /** Tells what is missing, and fails as the export does. */
  runExportNow(request: OfExportSchedule): Promise<string>;
}

/**
 * Spread first into each definition, so that later fields can override it, as the destructive
 * preset does for deleting a schedule. With “as const” the values keep their literal types instead
 * of widening to string.
 */
const WRITE = { ...MCP_WRITE_PRESET, domain: "export", hitl: { agent: "required" } } as const;

/** What users, agents and AI programs outside can do with exports. */
export function createExportActions(
  handlers: ExportActionHandlers,
  datastores: DatastoreLookups,
  eventBus: EventSource,
): ActionDefinition[] {
  return [
    define({
      ...WRITE,
      id: "export.start",
      name: "Start Export",
      description: "Export data from the active vault to the specified output format",
      forPeople: { deed: "Export started" },
      inputSchema: exportStartRequestSchema,
      outputSchema: exportAcknowledgmentSchema.partial(),
      vaultScoped: true,
      longRunning: true,
      tags: ["data-export", "backup"],
      execute: async (input, invocation) => {
        // Comes before the lookup of the source and throws for every caller, whereas an unknown
        // source only gives an answer that isn't accepted.
        requireFormat(input);
        const request = await nameSource(input, invocation, datastores);
        // No export has begun, so the random id only fills the field and belongs to no run.
        if (!request) return { accepted: false, exportId: randomUUID(), message: notFound(input) };
        const order = {
          ...request,
          vaultId: invocation.ctx.environment.activeVaultId,
          caller: { type: callerTypeOf(invocation) },
        };
        // Wrapped rather than called, so that startAndTellEnd, which also gets the event bus, does
        // the starting.
        const start = () => handlers.handleStartExport(order);
        // One order has one end, so only the first of the list is read.
        return startAndTellEnd(start, ([end]) => tellShortfall(findShortfall(end!)), eventBus, invocation);
      },
      buildApprovalPayload: (input, invocation) => describe("Export a source", input, invocation, datastores),
    }),
    define({
      ...WRITE,
      id: "export.cancel",
      name: "Cancel Export",
      description: "Cancel an active or queued export operation",
      inputSchema: ofExportSchema,
      outputSchema: exportOutcomeSchema,
      tags: ["data-export"],
      // An export that isn't found passes mayChange and goes on to the handler. The outcome
      // exportNotFound is for one that is there but that this caller may not know; it doesn't give
      // away the difference.
      execute: async (input, invocation) =>
        (await mayChange(handlers.findExport(input.exportId), invocation, datastores))
          ? handlers.handleCancelExport(input)
          : exportNotFound(input),
      buildApprovalPayload: async (input, invocation) => ({
        action: "Cancel export",
        summary: "Stop the export job and discard any partial output files.",
        affects: `Export ${input.exportId}`,
        inputSummary: [
          await tellSource(handlers.findExport(input.exportId), exportNotFound(input), invocation),
          { label: "Export ID", value: input.exportId },
        ],
      }),
    }),
    define({
      ...WRITE,
      id: "export.createSchedule",
      name: "Create Export Schedule",
      description: "Create a recurring scheduled export for a vault datastore",
      forPeople: { deed: "Exports scheduled" },
      inputSchema: createExportScheduleSchema,
      outputSchema: createdExportScheduleSchema,
      vaultScoped: true,
      tags: ["data-export", "scheduling", "backup"],
      execute: async (input, invocation) => {
        requireFormat(input.exportConfig);
        const exportConfig = await nameSource(input.exportConfig, invocation, datastores);
        if (!exportConfig) return refuseSchedule(notFound(input.exportConfig));
        // Asked only once format and source have passed, so a request refused for those never gets
        // as far as the folder. Undefined means that the folder will do, a text says why it won't.
        const refusal = await prepareOutputFolder(exportConfig.outputPath, callerTypeOf(invocation));
        if (refusal !== undefined) return refuseSchedule(refusal);
        // As for a single export. Schedules of earlier versions, which lack it, bring no files.
        const options = { documentPer: "root", ...exportConfig.options } as const;
        // The default stands before the spread, so a documentPer in the request wins, and a
        // request without options ends up with just { documentPer: "root" }. For an agent,
        // exportConfig now holds the guid, even if the request gave a name.
        const schedule = { ...input, exportConfig: { ...exportConfig, options } };
        const { activeVaultId } = invocation.ctx.environment;
        // The same lookup as for the request itself: true for whoever doesn't act for an agent,
        // otherwise only if the source is found.
        const mayName = async (datastoreId: string) =>
          (await nameSource({ datastoreId }, invocation, datastores)) !== undefined;
        return handlers.handleCreateExportSchedule(schedule, activeVaultId, mayName);
      },
      // The card of a single export with the times added after source, format and folder. An
      // unknown format or source throws in describe before that.
      buildApprovalPayload: async ({ exportConfig, cronExpression, timezone }, invocation) => {
        const card = await describe("Export a source regularly", exportConfig, invocation, datastores);
        const when = summarizeInput({ schedule: { cronExpression, timezone } });
        return { ...card, inputSummary: [...(card.inputSummary ?? []), ...when] };
      },
    }),
    define({
      ...WRITE,
      ...MCP_DESTRUCTIVE_PRESET,
      id: "export.deleteSchedule",
      name: "Delete Export Schedule",
      description: "Delete a recurring export schedule",
      forPeople: { deed: "Scheduled exports ended" },
      inputSchema: ofExportScheduleSchema,
      outputSchema: exportOutcomeSchema,
      tags: ["data-export", "scheduling"],
      execute: async (input, invocation) =>
        (await mayChange(handlers.findSchedule(input.scheduleId), invocation, datastores))
          ? handlers.handleDeleteExportSchedule(input)
          : scheduleNotFound(input),
      buildApprovalPayload: async (input, invocation) => ({
        action: "Delete export schedule",
        summary:
          "Permanently remove this recurring export schedule. Past export runs are not affected; future runs will not occur.",
        affects: `Schedule ${input.scheduleId}`,
        inputSummary: await tellSchedule(input, invocation),
      }),
    }),
    define({
      ...WRITE,
      id: "export.triggerNow",
      name: "Trigger Export Now",
      description: "Immediately trigger an export schedule outside its normal cadence",
      forPeople: {
        name: "Run a regular export now",
        purpose: "Export now what would be exported at a set time",
        deed: "Scheduled export started",
      },
      inputSchema: ofExportScheduleSchema,
      outputSchema: exportOutcomeSchema.partial({ success: true }),
      longRunning: true,
      tags: ["data-export", "backup"],
      execute: async (input, invocation) => {
        const target = handlers.findSchedule(input.scheduleId);
        // Has to come before the calls below, since runExportNow begins as soon as its argument is
        // evaluated, not when tellEnd gets the promise.
        if (!(await mayChange(target, invocation, datastores))) return scheduleNotFound(input);
        const { ctx, surface, abortSignal } = invocation;
        // An agent gets the text of the finished run, with what is missing. Others get the outcome
        // of the trigger.
        return actsForAnAgent(ctx.type, surface)
          ? tellEnd(handlers.runExportNow(input), invocation)
          : rejectOnAbort(abortSignal, () => handlers.handleTriggerExportNow(input));
      },
      buildApprovalPayload: async (input, invocation) => ({
        action: "Trigger Export Now",
        inputSummary: await tellSchedule(input, invocation),
      }),
    }),
  ];

  // Shared by the cards for deleting and triggering. It throws through tellSource, so no card is
  // made for a schedule that is missing or hidden.
  async function tellSchedule(
    input: OfExportSchedule,
    invocation: ActionInvocationContext,
  ): Promise<ApprovalFact[]> {
    const { scheduleId } = input;
    return [
      await tellSource(handlers.findSchedule(scheduleId), scheduleNotFound(input), invocation),
      { label: "Schedule ID", value: scheduleId },
    ];
  }

  // Takes the outcome that execution would give and throws its message, so that a refusal reads
  // the same in both places.
  async function tellSource(
    target: ExportTarget | undefined,
    missing: ExportOutcome,
    invocation: ActionInvocationContext,
  ): Promise<ApprovalFact> {
    // The first test is needed although mayChange takes undefined: it answers true for that, and
    // the next line would then read from a target that isn't there.
    if (!target || !(await mayChange(target, invocation, datastores))) {
      throw new ImpossibleCallError(missing.message);
    }
    // A schedule names it with the rest of what it orders.
    const datastoreGuid = target.datastoreId ?? recordOf(target.exportConfig).datastoreId;
    // Shows the guid, unlike describe, which looks up the name.
    return { label: "Source", value: String(datastoreGuid) };
  }
}

/**
 * Checks a definition against its own input and output types, then drops them so that all fit into
 * one array. After the cast the compiler no longer guards the input, so it has to match the
 * inputSchema before execute gets it.
 */
const define = <Input, Output>(action: ActionDefinition<Input, Output>) => action as ActionDefinition;

/**
 * Nothing was created, so callers have to tell the cases apart by success and not by scheduleId.
 */
export const refuseSchedule = (message: string): CreatedExportSchedule => ({
  success: false,
  scheduleId: "",
  message,
});

/**
 * Gets the request as it came in, so callers read the name or id that they gave.
 */
const notFound = ({ datastoreId }: Pick<ExportStartRequest, "datastoreId">) =>
  `Datastore not found: ${datastoreId}`;

function requireFormat({ targetFormat }: Pick<ExportStartRequest, "targetFormat">): void {
  // Looks at own keys only: with “in”, a format called “toString” would pass, as objects inherit
  // that.
  if (Object.hasOwn(FORMAT_LABELS, targetFormat)) return;
  const formats = [...EXPORT_FORMATS, SOURCE_FORMAT].join(", ");
  throw new ImpossibleCallError(`There is no format “${targetFormat}”. There are: ${formats}.`);
}

const exportNotFound = ({ exportId }: { readonly exportId: string }): ExportOutcome => ({
  success: false,
  message: `Export not found: ${exportId}`,
});

const scheduleNotFound = ({ scheduleId }: OfExportSchedule): ExportOutcome => ({
  success: false,
  message: `Export schedule not found: ${scheduleId}`,
});

/** With the name that the user knows, whatever the request calls it. */
async function describe(
  action: string,
  request: ExportStartRequest,
  invocation: ActionInvocationContext,
  datastores: DatastoreLookups,
): Promise<ApprovalText> {
  const { targetFormat, outputPath } = request;
  requireFormat(request);
  // A refused source becomes an empty object here, so the test for an undefined id below covers
  // it.
  const { datastoreId } = (await nameSource(request, invocation, datastores)) ?? {};
  if (datastoreId === undefined) throw new ImpossibleCallError(notFound(request));
  const { ctx } = invocation;
  const datastore = await datastores.getDatastoreByGuid(ctx.environment.activeVaultId ?? "", datastoreId);
  // Unless the caller acts for an agent, nameSource hands the id back unchecked, so the datastore
  // may not be found. The card then shows the id in place of the name.
  const name = datastore?.name ?? datastoreId;
  return {
    action,
    summary: `Write “${name}” as files into ${outputPath}`,
    affects: name,
    inputSummary: [
      { label: "Source", value: name },
      { label: "Format", value: labelFormat(targetFormat) },
      { label: "Folder", value: outputPath },
    ],
  };
}
