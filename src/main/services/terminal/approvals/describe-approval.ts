import { listApprovalFacts, VAGUE_QUESTION } from "../../../../../shared/actions/list-approval-facts.ts";
import type { HITLRequest } from "../../../../../shared/agent/hitl-request.ts";
import { showHidden } from "../../../../../shared/show-hidden.ts";

type Question = Pick<HITLRequest, "title" | "approvalData" | "costPreviewData" | "planPreviewData">;

const dollars = new Intl.NumberFormat("en", { style: "currency", currency: "USD", maximumFractionDigits: 4 });

/** What the owner decides about from afar: nobody should allow what they aren't told. */
export function describeApproval(question: Question): string {
  const { title, approvalData } = question;
  const facts = listFacts(question).map(([label, value]) => `${label}: ${value}`);
  const isFinal =
    approvalData?.sideEffectClass === "destructive" && approvalData.reversibility === "irreversible";
  const isCut = listApprovalFacts(approvalData ?? {}).some((fact) => fact.isCut);
  return showHidden(
    [
      title ? `Approval required: ${title}` : "Approval required",
      "",
      ...(facts.length > 0 ? facts : [VAGUE_QUESTION]),
      ...(isCut ? ["", "Kestrune shows all of it on your computer."] : []),
      ...(isFinal ? ["", "This can’t be undone."] : []),
    ].join("\n"),
  );
}

function listFacts({ approvalData, costPreviewData, planPreviewData }: Question): [string, string][] {
  const { affectsBlockCount, totalCostEstimate } = planPreviewData?.plan ?? {};
  const costUsd = costPreviewData?.runTotalEstimate ?? totalCostEstimate;
  const facts: [string, string | undefined][] = [
    ["What", approvalData?.summary],
    ...listApprovalFacts(approvalData ?? {}).map(({ label, value }): [string, string] => [label, value]),
    ["Changed entries", affectsBlockCount?.toString()],
    ["Cost", costUsd ? `about ${dollars.format(costUsd)}` : undefined],
  ];
  return facts.filter((fact): fact is [string, string] => Boolean(fact[1]));
}
