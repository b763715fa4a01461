import { useMemo } from "react";
import { formatCount, formatDollars } from "../../formats/numbers.ts";
import { useModelCatalog } from "../../models/use-model-catalog.ts";
import { nameModel } from "../../settings/assistant/model-choice.tsx";
import { AnswerText } from "../transcript/answer-text.tsx";
import { groupParts } from "../transcript/group-parts.ts";
import { Steps } from "../transcript/steps.tsx";
import type { RunOfAnswer } from "./run-of-answer.ts";

interface ComparedRunProps {
  readonly title: string;
  readonly run: RunOfAnswer;
}

export function ComparedRun({ title, run }: ComparedRunProps) {
  const { data: catalog } = useModelCatalog();
  const { costUsd, readTokens, writtenTokens } = run.usage;
  const steps = useMemo(
    () => groupParts(run.parts).flatMap((piece) => (piece.kind === "steps" ? piece.steps : [])),
    [run.parts],
  );
  return (
    <section aria-label={title} className="flex min-w-0 flex-col gap-3">
      <h3 className="font-semibold">{title}</h3>
      <p className="text-text-tertiary tabular-nums">
        {nameModel(catalog?.models ?? [], `${run.provider}/${run.model}`)}
        {" · "}
        {costUsd > 0 ? formatDollars(costUsd) : "cost nothing"}
        {" · "}
        {formatCount(readTokens + writtenTokens)} tokens
      </p>
      {steps.length > 0 && <Steps steps={steps} isGrowing={false} />}
      <AnswerText text={run.answer} />
      {run.isUnfinished && <p className="text-text-tertiary">It ends here, unfinished.</p>}
    </section>
  );
}
