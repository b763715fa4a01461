import { isRecord } from "../../../../../shared/values.ts";
import type { CutFact } from "../../action-registry/summarize-input.ts";

/** The facts of a card, which may be anything, that hold more than they show. */
export function listCutFacts(approvalData: unknown): readonly CutFact[] {
  const facts = isRecord(approvalData) ? approvalData.inputSummary : undefined;
  return Array.isArray(facts) ? facts.filter(isCutFact) : [];
}

const isCutFact = (fact: unknown): fact is CutFact => isRecord(fact) && typeof fact.readWhole === "function";
