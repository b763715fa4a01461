/*
 * Draws one column of the comparison: model, cost and tokens, then the steps, the answer and its
 * sources. Steps come from the parts of the run, while the text comes from its finished answer.
 * The cited entries are worked out once and serve both the mentions in the text and the list of
 * sources.
 */
import { useMemo } from "react";
import { listCitedHandles } from "../../../../../shared/agent/citations.ts";
import { listCitedEntries } from "../../../../../shared/agent/list-cited-entries.ts";
import { CitedEntriesContext, ReadEntriesContext } from "../../content/links/entry-mention.tsx";
import { formatCount, formatDollars } from "../../formats/numbers.ts";
import { nameModel } from "../../models/model-id.ts";
import { useModelCatalog } from "../../models/use-model-catalog.ts";
import { AnswerText } from "../transcript/answer-text.tsx";
import { groupParts } from "../transcript/group-parts.ts";
import { Sources } from "../transcript/sources.tsx";
import { Steps } from "../transcript/steps.tsx";
import type { RunOfAnswer } from "./run-of-answer.ts";

interface ComparedRunProps {
  readonly title: string;
  readonly run: RunOfAnswer;
}

export function ComparedRun({ title, run }: ComparedRunProps) {
  // Undefined while it loads; the model is then named from an empty list and its id.
  const { data: catalog } = useModelCatalog();
  const { costUsd, readTokens, writtenTokens } = run.usage;
  // Pieces that aren't steps are dropped, since the answer is drawn from run.answer and would
  // otherwise appear twice.
  const steps = useMemo(
    () => groupParts(run.parts).flatMap((piece) => (piece.kind === "steps" ? piece.steps : [])),
    [run.parts],
  );
  // Handles are looked for in the answer text and matched with the sources of this run, so either
  // one changing makes a new list.
  const cited = useMemo(
    () => listCitedEntries(listCitedHandles(run.answer), run.sources),
    [run.answer, run.sources],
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
      <CitedEntriesContext value={cited}>
        <ReadEntriesContext value={run.readEntries}>
          <AnswerText text={run.answer} />
        </ReadEntriesContext>
      </CitedEntriesContext>
      <Sources entries={cited} />
      {run.isUnfinished && <p className="text-text-tertiary">It ends here, unfinished.</p>}
    </section>
  );
}
