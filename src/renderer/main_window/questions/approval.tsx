/*
 * Asks for a yes or no to an action and, where canAllowForGood permits it, offers a checkbox to
 * stop asking. The warning and its weight come from describeQuestion; sending is left to
 * AnswerForm, which calls the accept callback for a yes.
 */
import { useState } from "react";
import type { HITLRequest } from "../../../../shared/agent/hitl-request.ts";
import { useAgents } from "../agents/use-agents.ts";
import { useTools } from "../agents/use-tools.ts";
import { CheckboxField } from "../primitives/checkbox.tsx";
import { AnswerForm } from "./answer-form.tsx";
import { canAllowForGood, describeQuestion, nameAsker } from "./describe-question.ts";

/** Takes the user's word on something that would be done. */
export function Approval({ question }: { readonly question: HITLRequest }) {
  const { data: agents } = useAgents();
  const { data: tools } = useTools();
  // Starts unticked, so allowing for good takes a step of its own. Unticked, the callback returns
  // an empty object rather than undefined, since undefined would keep AnswerForm from sending the
  // yes.
  const [isForGood, setForGood] = useState(false);
  const { title, consequence, isGrave } = describeQuestion(question, tools);
  const asker = nameAsker(question.requestedBy, agents);
  return (
    <AnswerForm
      question={question}
      acceptLabel="Allow"
      isGrave={isGrave}
      consequence={consequence}
      accept={async () => (isForGood ? { rememberForAgent: true } : {})}
    >
      {canAllowForGood(question, agents, tools) && (
        <CheckboxField
          label={`Always allow “${title}”`}
          hint={`From then on, ${asker} does this without asking, every time and whatever it concerns. It covers nothing else. You can take it back in the settings, under Assistant.`}
          checked={isForGood}
          onChange={setForGood}
        />
      )}
    </AnswerForm>
  );
}
