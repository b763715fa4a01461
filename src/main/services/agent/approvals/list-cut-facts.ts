import { isRecord } from "../../../../../shared/values.ts";
import type { CutFact } from "../../action-registry/summarize-input.ts";

/** The facts of a card, which may be anything, that hold more than they show. */
export function listCutFacts(approvalData: unknown): readonly CutFact[] {
  if (!isRecord(approvalData)) return [];
  const { goes, inputSummary } = approvalData;
  return [goes, ...(Array.isArray(inputSummary) ? inputSummary : [])].filter(isCutFact);
}

const isCutFact = (fact: unknown): fact is CutFact => isRecord(fact) && typeof fact.readWhole === "function";
