/*
 * Builds the action that reads the receipt of one run. It looks the record up, checks whether the
 * caller may read it, and only then hands it out, to an agent as facts and otherwise whole. A
 * refusal is an ordinary answer with a null receipt and a reason, not an error.
 */
import { z } from "zod";
import { isRecord } from "../../../../../shared/values.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import type { ActionDefinition } from "../../action-registry/action-definition.ts";
import { defineAction } from "../../action-registry/define-action.ts";
import { actsForAnAgent } from "../../action-registry/gates/acts-for-an-agent.ts";
import type { ReceiptStore } from "../../receipts/receipt-store.ts";
import type { RunRecord } from "../../receipts/run-record.ts";
import { explainDenial } from "./explain-denial.ts";
import { findReceiptDenial } from "./find-receipt-denial.ts";
import { RECEIPT_INTROSPECTION_PRESET } from "./introspection-preset.ts";
import { projectRunReceiptResult } from "./project-run-receipt-result.ts";
import { toReceiptFacts } from "./run-facts.ts";

const ID = "agent.introspect.run.receipt";

const logger = OTelLoggerFactory.getLogger("kestrune.services.agent.introspection");

export function createAgentIntrospectRunReceiptAction({
  receiptStore,
}: {
  readonly receiptStore: Pick<ReceiptStore, "get">;
}): ActionDefinition {
  return defineAction({
    ...RECEIPT_INTROSPECTION_PRESET,
    id: ID,
    name: "Introspect Agent Run Receipt",
    description: "Get the outcome, the cost and the actions of an earlier run of an agent in this vault",
    forPeople: { name: "See what an earlier run did and cost" },
    inputSchema: z.object({ runId: z.string().min(1).describe("The id of the run") }),
    outputSchema: z.object({
      runReceipt: z.custom<RunRecord>(isRecord).nullable(),
      deniedReason: z.string().optional(),
    }),
    forModels: { project: projectRunReceiptResult },
    async execute({ runId }, { ctx, surface = "in-app" }) {
      const record = (await receiptStore.get(runId))?.toRecord();
      if (!record) {
        logger.debug(`${ID} — not-found`, { runId, surface });
        // Goes through explainDenial like the refusal below, so that outside the application an
        // unknown run and one of another vault get the same answer.
        return { runReceipt: null, deniedReason: explainDenial("not-found", surface) };
      }
      const { vaultId: persistedVaultId } = record;
      const denial = findReceiptDenial(record, ctx);
      if (denial) {
        const { activeVaultId } = ctx.environment;
        // The log gets the reason as it was found, with both vault ids. The caller gets what
        // explainDenial makes of it, which for "vault-mismatch" on another surface is "not-found".
        logger.debug(`${ID} — ${denial}`, { runId, persistedVaultId, activeVaultId, surface });
        return { runReceipt: null, deniedReason: explainDenial(denial, surface) };
      }
      // Reached only after both checks. The record holds the inputs and outputs of its steps,
      // which an agent would otherwise carry from one conversation into another.
      return { runReceipt: actsForAnAgent(ctx.type, surface) ? toReceiptFacts(record) : record };
    },
  });
}
