/*
 * Puts a question together as a card: who asks and when, what would happen, the facts or a warning
 * that there are none, the steps of a plan, and the controls for the answer. The wording comes
 * from describeQuestion, which works from the request and the loaded tools. The controls are
 * chosen separately by AnswerArea, but both look for a missing key first, so text and controls
 * agree.
 */
import { useId } from "react";
import { VAGUE_QUESTION } from "../../../../shared/actions/list-approval-facts.ts";
import type { HITLRequest } from "../../../../shared/agent/hitl-request.ts";
import { showHidden } from "../../../../shared/show-hidden.ts";
import { useAgents } from "../agents/use-agents.ts";
import { useTools } from "../agents/use-tools.ts";
import { formatClock } from "../formats/times.ts";
import { Moment } from "../primitives/moment.tsx";
import { Approval } from "./approval.tsx";
import { ChoiceAnswer } from "./choice-answer.tsx";
import { useMoves } from "./deliberate.ts";
import { describeQuestion, nameAsker } from "./describe-question.ts";
import { Facts } from "./facts.tsx";
import { findMissingKey } from "./find-missing-key.ts";
import { KeyAnswer } from "./key-answer.tsx";
import { PlanSteps } from "./plan-steps.tsx";
import { TextAnswer } from "./text-answer.tsx";
import { useOtherVault } from "./use-other-vault.ts";

const ONE_DAY_MS = 86_400_000;

/** One question to the user, wherever it is asked: who asks, what exactly would happen, and the answer. */
export function QuestionCard({ question }: { readonly question: HITLRequest }) {
  const id = useId();
  // A card that comes or goes shifts the ones below it. Noting the moment makes isDeliberate turn
  // down presses for the next 600 ms, so a click meant for one question doesn't allow another.
  useMoves();
  const { data: agents } = useAgents();
  const { data: tools } = useTools();
  const { requestedBy, createdAt, expiresAt, planPreviewData } = question;
  const otherVault = useOtherVault(question);
  const { title, explanation, facts, isVague } = describeQuestion(question, tools);
  // Only a clock time is shown, which would be ambiguous for a day or longer. A question open for
  // one hour (3,600,000 ms) shows its end; one open for exactly 86,400,000 ms doesn't.
  const isShort = expiresAt !== undefined && expiresAt - createdAt < ONE_DAY_MS;
  return (
    <article
      data-question
      tabIndex={-1}
      aria-labelledby={id}
      className="rounded-xl border border-border-default bg-surface-0 p-4 wrap-anywhere shadow-raised dark:bg-surface-1"
    >
      <header className="flex flex-wrap justify-between gap-x-4 text-text-tertiary">
        <span>
          <span className="font-medium text-text-secondary">{nameAsker(requestedBy, agents)}</span> asks
          {otherVault && ` in ${otherVault}`}
        </span>
        <span>
          <Moment at={createdAt} />
          {isShort && `, waits until ${formatClock(expiresAt)}`}
        </span>
      </header>
      <h3 id={id} dir="auto" className="mt-2 text-base font-semibold">
        {showHidden(title)}
      </h3>
      {explanation && (
        <p dir="auto" className="mt-0.5 text-text-secondary">
          {showHidden(explanation)}
        </p>
      )}
      {facts.length > 0 && <Facts questionId={question.id} facts={facts} />}
      {isVague && (
        <p className="mt-3 rounded-lg bg-warning px-3 py-2.5 text-warning-foreground">{VAGUE_QUESTION}</p>
      )}
      {planPreviewData && <PlanSteps steps={planPreviewData.plan.steps} />}
      <AnswerArea question={question} />
    </article>
  );
}

function AnswerArea({ question }: { readonly question: HITLRequest }) {
  // Comes before the checks of the type, because a missing key is told by the metadata, and the
  // request may have any type.
  if (findMissingKey(question)) return <KeyAnswer question={question} />;
  if (question.type === "input") return <TextAnswer question={question} />;
  if (question.type === "selection") return <ChoiceAnswer question={question} />;
  // Takes whatever is left, plan previews included. Approval itself offers the lasting permission
  // for the type "approval" alone.
  return <Approval question={question} />;
}
