/*
 * Offers the update service to callers as four system actions: check for a release, ask for the
 * downloaded one, install it, and read the live phase. They share one UpdateCheckService, so a
 * download that a check brings in is what the pending query reports and what applying installs.
 * The actions keep no state themselves; they choose the kind of check and reshape the service's
 * answers to fit their output schemas.
 */
import { z } from "zod";
import type { UpdateStatus } from "../../../../shared/channels/system.ts";
import type { NamedLogger } from "../../core/logging/named-logger.ts";
import type { ActionDefinition } from "../action-registry/action-definition.ts";
import { defineAction } from "../action-registry/define-action.ts";
import { CHECK_TIMEOUT_MS, type UpdateCheckService } from "./update-check-service.ts";

const COMMON = {
  domain: "system",
  vaultScoped: false,
  longRunning: false,
  tags: ["system", "updates"],
} as const;
const NOTHING = z.object({});

/**
 * The type annotation makes the compiler reject a schema whose parsed value no longer fits
 * UpdateStatus. Times are milliseconds since the epoch here, whereas system.getPendingUpdate
 * answers with an ISO string.
 */
const UpdateStatusSchema: z.ZodType<UpdateStatus> = z.discriminatedUnion("phase", [
  z.object({ phase: z.literal("idle") }),
  z.object({ phase: z.literal("checking"), since: z.number() }),
  z.object({ phase: z.literal("downloading"), since: z.number(), version: z.string().optional() }),
  z.object({ phase: z.literal("ready"), version: z.string(), downloadedAt: z.number() }),
  z.object({ phase: z.literal("error"), since: z.number(), message: z.string() }),
]);

export function createUpdateActions(updates: UpdateCheckService, logger: NamedLogger): ActionDefinition[] {
  return [
    defineAction({
      ...COMMON,
      id: "system.checkAppUpdate",
      name: "Check App Update",
      description: "Check for application updates",
      // The check's own limit tells more.
      timeoutMs: CHECK_TIMEOUT_MS + 60_000,
      inputSchema: z.object({
        _triggeredBy: z.enum(["cron", "manual"]).optional(),
        _taskId: z.string().optional(),
      }),
      outputSchema: z.object({
        success: z.boolean(),
        status: z.string().optional(),
        version: z.string().optional(),
        error: z.string().optional(),
      }),
      execute: async ({ _triggeredBy }) => {
        // A call without _triggeredBy counts as automatic, so it respects the user's auto-update
        // setting. No toast publisher is passed on, so a refused manual check shows in the
        // returned status alone.
        const { status, version, error } =
          _triggeredBy === "manual"
            ? await updates.checkManually(logger)
            : await updates.checkAutomatically(logger);
        // A refusal is not a failure: with automatic updates turned off, the answer is success
        // true with status "disabled".
        return { success: status !== "error", status, version, error };
      },
    }),
    defineAction({
      ...COMMON,
      id: "system.getPendingUpdate",
      name: "Get Pending Update",
      description: "Returns the downloaded update (if any) waiting to be installed",
      inputSchema: NOTHING,
      outputSchema: z.object({
        hasPendingUpdate: z.boolean(),
        version: z.string().optional(),
        downloadedAt: z.string().optional(),
      }),
      execute: async () => {
        const update = updates.getPendingUpdate();
        if (!update) return { hasPendingUpdate: false };
        const { version, downloadedAt } = update;
        // The service holds a Date, but the output schema wants a string.
        return { hasPendingUpdate: true, version, downloadedAt: downloadedAt.toISOString() };
      },
    }),
    defineAction({
      ...COMMON,
      id: "system.applyUpdate",
      name: "Apply Update",
      description:
        "Installs the downloaded update and restarts the application. No-ops if no update is pending.",
      hitl: { agent: "required" },
      inputSchema: NOTHING,
      outputSchema: z.object({ status: z.enum(["applying", "no-update"]) }),
      buildApprovalPayload: () => ({
        action: "Apply Update",
        impact: "Kestrune ends and starts again, with the new version.",
      }),
      execute: async () => {
        // Asked first because the installer merely logs and returns when there is nothing to
        // install, which the caller could not tell from a start.
        if (!updates.getPendingUpdate()) return { status: "no-update" as const };
        updates.applyUpdate(logger);
        return { status: "applying" as const };
      },
    }),
    defineAction({
      ...COMMON,
      id: "system.getUpdateStatus",
      name: "Get Update Status",
      description: "Returns the live update lifecycle phase (idle, checking, downloading, ready, error).",
      inputSchema: NOTHING,
      outputSchema: UpdateStatusSchema,
      execute: async () => updates.getUpdateStatus(),
    }),
  ];
}
