/*
 * Lets the user pick from the options that readChoices takes out of the question, with checkboxes
 * for several and a menu for one. The picked ids are kept here, and AnswerForm sends them with
 * their values once their number lies within the limits, or sends a refusal on "Skip".
 */
import { useState } from "react";
import type { HITLRequest } from "../../../../shared/agent/hitl-request.ts";
import { CheckboxField } from "../primitives/checkbox.tsx";
import { Select } from "../primitives/select.tsx";
import { AnswerForm } from "./answer-form.tsx";
import { readChoices } from "./read-choices.ts";

/** Takes one or several of the offered options. */
export function ChoiceAnswer({ question }: { readonly question: HITLRequest }) {
  const { options, isMultiple, fewest, most } = readChoices(question.selectionData);
  const [chosen, setChosen] = useState<readonly string[]>([]);
  // Filtering the options, rather than mapping the ids, keeps the offered order: with a, b and c
  // offered and c ticked before a, the answer lists a, then c. Ids and values both come from this
  // list, so they match by position.
  const selected = options.filter(({ id }) => chosen.includes(id));
  return (
    <AnswerForm
      question={question}
      acceptLabel="Send"
      skipLabel="Skip"
      isReady={chosen.length >= fewest && chosen.length <= most}
      accept={async () => ({
        data: {
          selectedIds: selected.map(({ id }) => id),
          selectedValues: selected.map(({ value }) => value),
        },
      })}
    >
      {isMultiple ? (
        <fieldset className="flex flex-col gap-2.5">
          {options.map(({ id, label, description }) => (
            <CheckboxField
              key={id}
              label={label}
              hint={description}
              checked={chosen.includes(id)}
              onChange={(isOn) => setChosen(isOn ? [...chosen, id] : chosen.filter((each) => each !== id))}
            />
          ))}
        </fieldset>
      ) : (
        <Select
          label={question.title}
          placeholder="Choose one"
          className="w-full"
          value={chosen[0] ?? ""}
          options={options.map(({ id, label, description }) => ({ value: id, label, hint: description }))}
          onChange={(id) => setChosen([id])}
        />
      )}
    </AnswerForm>
  );
}
