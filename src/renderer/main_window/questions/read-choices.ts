/*
 * Turns the loosely typed selection data of a question into a fixed shape with options and limits.
 * Every field is checked at run time, so an odd or absent one falls back to a default instead of
 * breaking the form.
 */
import type { HITLRequest } from "../../../../shared/agent/hitl-request.ts";
import { showHidden } from "../../../../shared/show-hidden.ts";

export interface Choice {
  readonly id: string;
  readonly label: string;
  readonly value: unknown;
  readonly description?: string;
}

export interface Choices {
  readonly options: readonly Choice[];
  readonly isMultiple: boolean;
  readonly fewest: number;
  readonly most: number;
}

/** What can be chosen from. Each kind of asker gives its options in its own form. */
export function readChoices(selection: HITLRequest["selectionData"] = {}): Choices {
  const { options, multiple, minSelections, maxSelections } = selection;
  // Only a literal true allows several. Without stated limits, one choice is the least, and the
  // most is one or, for several, unbounded.
  const isMultiple = multiple === true;
  return {
    options: Array.isArray(options) ? options.map(readChoice) : [],
    isMultiple,
    fewest: typeof minSelections === "number" ? minSelections : 1,
    most: typeof maxSelections === "number" ? maxSelections : isMultiple ? Infinity : 1,
  };
}

function readChoice(option: unknown, index: number): Choice {
  // A bare value such as "yes" serves as id, label and value at once.
  if (typeof option !== "object" || option === null) {
    return { id: String(option), label: showHidden(String(option)), value: option };
  }
  // The first non-empty string among label, value and id becomes the label. For { value: 7 } in
  // first place there is none, so it gets the id "option-0", the label "Option 1" and the value 7.
  const { id, label, value, description } = option as Record<string, unknown>;
  const name = [label, value, id].find((text) => typeof text === "string" && text !== "");
  return {
    id: typeof id === "string" && id ? id : `option-${index}`,
    label: typeof name === "string" ? showHidden(name) : `Option ${index + 1}`,
    value: value ?? label ?? id,
    ...(typeof description === "string" && { description: showHidden(description) }),
  };
}
