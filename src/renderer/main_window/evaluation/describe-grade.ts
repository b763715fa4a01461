import type { FidelityGrade } from "../../../../shared/fidelity/fidelity-grade.ts";
import type { Finding } from "./finding.ts";

const VERDICTS: Readonly<Record<FidelityGrade, Finding>> = {
  A: { text: "Matches its source.", isFlaw: false },
  B: { text: "Mostly matches its source.", isFlaw: false },
  C: { text: "Partly missing, or not as in its source.", isFlaw: true },
  D: { text: "Largely missing, or not as in its source.", isFlaw: true },
};

/** How good an import was, as people say it. Nothing where that could not be found out. */
export const describeGrade = (grade: string | null): Finding | undefined =>
  grade !== null && Object.hasOwn(VERDICTS, grade) ? VERDICTS[grade as FidelityGrade] : undefined;
