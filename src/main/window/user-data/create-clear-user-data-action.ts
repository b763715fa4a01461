/*
 * Defines the action by which people, agents and plugins delete categories of user data, with its
 * schemas, its approval text and its limits. By default it runs clearAndTell, which calls
 * clearAndRecord for the deletion and then, if a restart is due, shows a notice. clearAndRecord
 * also creates the receipts database again, so that the registry has somewhere to record the
 * action after it returns.
 */
import { z } from "zod";
import type { ClearUserDataRequest, ClearUserDataResult } from "../../../../shared/channels/system.ts";
import {
  CLEAR_DATA_CATEGORIES,
  CLEAR_DATA_LABELS,
} from "../../../../shared/user-data/clear-data-categories.ts";
import { DIContainer } from "../../core/container/di-container.ts";
import { ServiceTokens } from "../../core/container/service-tokens.ts";
import { ToastPublisher } from "../../core/event-bus/toast-publisher.ts";
import type { ActionDefinition } from "../../services/action-registry/action-definition.ts";
import { defineAction } from "../../services/action-registry/define-action.ts";

/** Until it is read. */
const NOTICE_MS = 60 * 60_000;

/**
 * An unknown category fails here, before anyone is asked for approval. An empty list passes.
 */
const InputSchema = z.object({ categories: z.array(z.enum(CLEAR_DATA_CATEGORIES)) });

const OutputSchema = z.object({
  success: z.boolean(),
  results: z.record(
    z.string(),
    z.object({
      success: z.boolean(),
      error: z.string().optional(),
      details: z.record(z.string(), z.unknown()).optional(),
    }),
  ),
  restartRequired: z.boolean().optional(),
});

/**
 * Lets a test pass its own deletion instead of the real one.
 */
type Clear = (request: ClearUserDataRequest) => Promise<ClearUserDataResult>;

/** Restarting, where it is due, is up to the caller. */
export function createClearUserDataAction(clearUserData: Clear = clearAndTell): ActionDefinition {
  return defineAction({
    id: "system.clearUserData",
    name: "Clear User Data",
    description: "Permanently delete the chosen categories of local user data",
    forPeople: {
      name: "Delete your data",
      purpose: "Delete the chosen kinds of your data for good",
      deed: "Data deleted",
    },
    domain: "system",
    inputSchema: InputSchema,
    outputSchema: OutputSchema,
    hitl: { agent: "required", plugin: "required" },
    requiresApproval: true,
    sideEffectClass: "destructive",
    trustLevel: "trusted",
    surfaces: ["in-app"],
    tier: ["free"],
    vaultScoped: false,
    idempotent: false,
    longRunning: true,
    timeoutMs: 120_000,
    concurrencyPolicy: "exclusive",
    tags: ["system", "clear-data", "destructive", "privacy"],
    execute: (input) => clearUserData(input),
    // What the person reads before agreeing. For agents and vaults the summary is "Delete 2 Clear
    // Data categories." and the affected data "Agents, Vaults"; a single category gets the
    // singular noun.
    buildApprovalPayload({ categories }) {
      const labels = categories.map((category) => CLEAR_DATA_LABELS[category]).join(", ");
      const noun = categories.length === 1 ? "category" : "categories";
      return {
        action: "Clear user data",
        summary: `Delete ${categories.length} Clear Data ${noun}.`,
        description:
          "This permanently deletes the selected local Kestrune data categories and may require the app to restart.",
        affects: labels,
        impact:
          "Selected local app data will be removed. Some categories include vault databases, content directories, credentials, settings, and agent memory.",
        inputSummary: [{ label: "Categories", value: labels }],
      };
    },
    // Names the fields that go into the receipt one by one, so a field added to the input later
    // stays out until it is listed here.
    sanitizeInputForReceipt: ({ categories }) => ({ categories }),
  });
}

// Agents can't restart the application, and go on talking as if everything still worked.
async function clearAndTell(request: ClearUserDataRequest): Promise<ClearUserDataResult> {
  const result = await clearAndRecord(request);
  if (result.restartRequired) {
    const eventBus = DIContainer.getInstance().resolve(ServiceTokens.CentralEventBus);
    // A restart can be due after a partial failure too, so the notice tells the two outcomes
    // apart.
    const outcome = result.success ? "Data was deleted." : "Not everything could be deleted.";
    const message = `${outcome} Close Kestrune and open it again to go on.`;
    // The duration is 60 × 60,000 = 3,600,000 milliseconds, one hour, as the notice has to outlast
    // a moment's absence.
    new ToastPublisher(eventBus, "clear-user-data").warning(message, { duration: NOTICE_MS });
  }
  return result;
}

async function clearAndRecord(request: ClearUserDataRequest): Promise<ClearUserDataResult> {
  const container = DIContainer.getInstance();
  const result = await container.resolve(ServiceTokens.UserDataCleaner).clearUserData(request);
  // Undefined unless agents were among the results. When all categories are cleared together, the
  // agents' details carry selectAll, and no new database is made in a folder that was meant to go.
  const { agents } = result.results;
  // The record of actions is gone with the agents' data, even if other parts stayed, and this deletion begins the next.
  if (agents && !agents.details?.selectAll) {
    // The migration creates the file with its tables; without it the receipt of this action would
    // find no table to go into.
    const { migrationManager } = container.resolve(ServiceTokens.DatabaseInfra);
    await migrationManager.migrate("agent-receipts.db", "agent-receipts");
  }
  return result;
}
