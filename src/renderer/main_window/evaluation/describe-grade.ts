import type { FidelityGrade } from "../../../../shared/fidelity/fidelity-grade.ts";

const SENTENCES: Readonly<Record<FidelityGrade, string>> = {
  A: "Matches its source.",
  B: "Mostly matches its source.",
  C: "Partly missing, or not as in its source.",
  D: "Largely missing, or not as in its source.",
};

/** How good an import was, as people say it. Nothing where that could not be found out. */
export const describeGrade = (grade: string | null): string | undefined =>
  grade !== null && Object.hasOwn(SENTENCES, grade) ? SENTENCES[grade as FidelityGrade] : undefined;
