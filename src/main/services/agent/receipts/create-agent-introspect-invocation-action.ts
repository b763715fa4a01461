import { z } from "zod";
import type { ActionSurface } from "../../../../../shared/actions/action-capabilities.ts";
import { isRecord } from "../../../../../shared/values.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import type { ActionDefinition, ActionInvocationContext } from "../../action-registry/action-definition.ts";
import { defineAction } from "../../action-registry/define-action.ts";
import { actsForAnAgent } from "../../action-registry/gates/acts-for-an-agent.ts";
import type { ReceiptStore } from "../../receipts/receipt-store.ts";
import type { StepReceipt } from "../../receipts/run-record.ts";
import { explainDenial, type ReceiptDenial } from "./explain-denial.ts";
import { findReceiptDenial } from "./find-receipt-denial.ts";
import { RECEIPT_INTROSPECTION_PRESET } from "./introspection-preset.ts";
import { projectInvocationResult } from "./project-invocation-result.ts";
import { toStepFacts } from "./run-facts.ts";
import { type InvocationReceiptView, toInvocationReceiptView } from "./to-invocation-receipt-view.ts";

type Receipts = Pick<ReceiptStore, "getByInvocationId" | "getAllByInvocationId" | "getRunHeader">;

const ID = "agent.introspect.invocation";

const ViewSchema = z.custom<InvocationReceiptView>(isRecord);
const DeniedReason = z.string().optional();

const logger = OTelLoggerFactory.getLogger("kestrune.services.agent.introspection");

export function createAgentIntrospectInvocationAction({
  receiptStore,
}: {
  readonly receiptStore: Receipts;
}): ActionDefinition {
  return defineAction({
    ...RECEIPT_INTROSPECTION_PRESET,
    id: ID,
    name: "Introspect Agent Invocation",
    description:
      "Get what one invocation of an action in an earlier run did in this vault, and who allowed it",
    forPeople: { name: "Look back at one step of an earlier run" },
    inputSchema: z.object({
      invocationId: z.string().min(1).describe("The id of the invocation"),
      multiRow: z.boolean().default(false).describe("Whether to give its retries and escalations as well"),
    }),
    outputSchema: z.union([
      z.object({ invocation: ViewSchema.nullable(), deniedReason: DeniedReason }),
      z.object({ invocations: z.array(ViewSchema), deniedReason: DeniedReason }),
    ]),
    forModels: { project: projectInvocationResult },
    async execute({ invocationId, multiRow }, { ctx, surface = "in-app" }) {
      const search = { receiptStore, invocationId, multiRow, ctx, surface };
      const found = await findRows(search);
      if (typeof found === "string") {
        const deniedReason = explainDenial(found, surface);
        return multiRow ? { invocations: [], deniedReason } : { invocation: null, deniedReason };
      }
      return multiRow ? { invocations: found } : { invocation: found[0]! };
    },
  });
}

interface ReceiptSearch extends Pick<ActionInvocationContext, "ctx"> {
  readonly receiptStore: Receipts;
  readonly invocationId: string;
  readonly multiRow: boolean;
  readonly surface: ActionSurface;
}

async function findRows(search: ReceiptSearch): Promise<InvocationReceiptView[] | ReceiptDenial> {
  const { receiptStore, invocationId, multiRow, surface } = search;
  const form = multiRow ? " (multiRow)" : "";
  const found = await readSteps(search);
  if (!found) {
    logger.debug(`${ID} — not-found${form}`, { invocationId, surface });
    return "not-found";
  }
  const { runId, steps } = found;
  const [first] = steps;
  const header = await receiptStore.getRunHeader(runId);
  if (!header || !first) {
    const orphan = multiRow
      ? "orphan rows (parent run missing, multiRow)"
      : "orphan step row (parent run missing)";
    const rows = multiRow ? { rowCount: steps.length } : { stepIndex: first?.stepIndex };
    logger.debug(`${ID} — ${orphan}`, { invocationId, runId, ...rows, surface });
    return "not-found";
  }
  const persistedVaultId = first.vaultId ?? header.vaultId;
  const denial = findReceiptDenial({ ...header, vaultId: persistedVaultId }, search.ctx);
  if (denial) {
    const { activeVaultId } = search.ctx.environment;
    const details = { invocationId, runId, persistedVaultId, activeVaultId, surface };
    logger.debug(`${ID} — ${denial}${form}`, details);
    return denial;
  }
  const told = actsForAnAgent(search.ctx.type, surface) ? steps.map(toStepFacts) : steps;
  return told.map((step) => toInvocationReceiptView(step, header, persistedVaultId));
}

async function readSteps({
  receiptStore,
  invocationId,
  multiRow,
}: ReceiptSearch): Promise<{ readonly runId: string; readonly steps: readonly StepReceipt[] } | undefined> {
  if (multiRow) return receiptStore.getAllByInvocationId(invocationId);
  const found = await receiptStore.getByInvocationId(invocationId);
  return found && { runId: found.runId, steps: [found.step] };
}
