/*
 * Draws the filter conditions as editable rows and reports an edit by passing a whole new list to
 * onChange. The edited conditions are not kept in state here: the rows show what the caller passes
 * in, so an edit appears once the caller hands the new list back. Which control asks for the value
 * follows from formOf and the column's kind, and what it yields stays text. Turning that text into
 * numbers, days or flags is left to toFilters, so half-typed input can stand in a row.
 */
import { Plus, X } from "lucide-react";
import { Button } from "../../../primitives/button.tsx";
import { CheckboxField } from "../../../primitives/checkbox.tsx";
import { IconButton } from "../../../primitives/icon-button.tsx";
import { Select, type SelectOption } from "../../../primitives/select.tsx";
import { useReadableDatastores } from "../../../queries/datastores.ts";
import { BLOCK_COLUMNS, LINK_STATES } from "./block-columns.ts";
import { type Condition, columnOf, formOf, newCondition, OPERATORS, withOperator } from "./conditions.ts";

interface ConditionEditorProps {
  readonly conditions: readonly Condition[];
  readonly onChange: (conditions: readonly Condition[]) => void;
}

/**
 * Built once when the module loads, from the columns that may be filtered; the value is the
 * column's id, which becomes the condition's field.
 */
const FIELDS = BLOCK_COLUMNS.filter(({ isFilterable }) => isFilterable).map(({ id, label }) => ({
  value: id,
  label,
}));

const INPUT =
  "h-8 w-full min-w-0 rounded-md border border-border-default bg-surface-0 px-2 transition-colors placeholder:text-text-tertiary hover:border-border-strong dark:bg-surface-1";

/** What the rows of the table must fulfil, column by column. */
export function ConditionEditor({ conditions, onChange }: ConditionEditorProps) {
  // `with` copies the list and swaps one entry, leaving the caller's array untouched. It throws
  // for an index outside the list, so the index must come from the list being drawn.
  const change = (index: number, condition: Condition) => onChange(conditions.with(index, condition));
  return (
    <div className="flex flex-col gap-2">
      {conditions.length === 0 && (
        <p className="py-1 text-text-secondary">All rows are shown. Add a condition to see fewer.</p>
      )}
      {conditions.map((condition, index) => {
        // Choosing another column below starts over with newCondition, because operators and
        // values depend on the column's kind. Choosing another operator goes through withOperator
        // instead, which keeps the value where it fits.
        const { field, operator } = condition;
        // The field must name a known column, otherwise this destructuring throws. parseConditions
        // drops conditions on unknown columns before they get here.
        const { kind, label } = columnOf(field)!;
        return (
          // biome-ignore lint/suspicious/noArrayIndexKey: two conditions may be alike
          <fieldset key={index} aria-label={`Condition on “${label}”`} className="flex items-start gap-1.5">
            <Select
              label="Column"
              className="w-28 shrink-0"
              value={field}
              options={FIELDS}
              onChange={(next) => change(index, newCondition(next))}
            />
            <Select
              label="Comparison"
              className="w-32 shrink-0"
              value={operator}
              options={OPERATORS[kind].map(({ operator, label }) => ({ value: operator, label }))}
              onChange={(next) => change(index, withOperator(condition, next))}
            />
            <div className="min-w-0 flex-1">
              <ConditionValue
                condition={condition}
                onChange={(value) => change(index, { ...condition, value })}
              />
            </div>
            <IconButton
              icon={X}
              label="Remove the condition"
              className="mt-0.5"
              onClick={() => onChange(conditions.toSpliced(index, 1))}
            />
          </fieldset>
        );
      })}
      <Button
        kind="quiet"
        size="small"
        icon={Plus}
        className="self-start"
        onClick={() => onChange([...conditions, newCondition("content")])}
      >
        Add a condition
      </Button>
    </div>
  );
}

interface ConditionValueProps {
  readonly condition: Condition;
  readonly onChange: (value: Condition["value"]) => void;
}

function ConditionValue({ condition, onChange }: ConditionValueProps) {
  const { kind } = columnOf(condition.field)!;
  const form = formOf(condition);
  // A single text and a list are read alike from here on: "a" becomes ["a"], and a list stays as
  // it is.
  const values = [condition.value].flat();
  if (form === "none") return null;
  // As a component of its own, the list asks for the datastores just when a condition with several
  // values is drawn.
  if (form === "several") return <SeveralValues kind={kind} values={values} onChange={onChange} />;
  if (kind === "flag") {
    // The choices are the texts "true" and "false", not booleans, since a condition holds text and
    // toValue compares it with "true".
    const options = [
      { value: "true", label: "Yes" },
      { value: "false", label: "No" },
    ];
    return (
      <Select
        label="Value"
        className="w-full"
        value={values[0] ?? "true"}
        options={options}
        onChange={onChange}
      />
    );
  }
  // Kinds other than time and number fall back to a plain text input. A date input reports its day
  // as year-month-day, such as "2024-03-01", or "" while it is incomplete.
  const type = { time: "date", number: "number" }[kind as string] ?? "text";
  // With two places, an edit replaces one entry and keeps the other: typing the end into
  // ["2024-03-01", ""] gives ["2024-03-01", "2024-03-31"]. `with` needs both entries to exist,
  // which is why withOperator fills a missing one with "".
  const places = form === "two" ? ["From", "To"] : ["Value"];
  return (
    <div className="flex flex-col gap-1.5">
      {places.map((name, place) => (
        <input
          key={name}
          type={type}
          aria-label={name}
          value={values[place] ?? ""}
          onChange={({ target }) =>
            onChange(form === "two" ? values.with(place, target.value) : target.value)
          }
          className={INPUT}
        />
      ))}
    </div>
  );
}

interface SeveralValuesProps {
  readonly kind: string;
  readonly values: readonly string[];
  readonly onChange: (values: readonly string[]) => void;
}

function SeveralValues({ kind, values, onChange }: SeveralValuesProps) {
  const { data: datastores = [] } = useReadableDatastores();
  // Ids become text to match the condition's values; toValue makes numbers of them again. Until
  // the datastores have loaded, a source condition shows no boxes.
  const options: readonly SelectOption[] =
    kind === "source"
      ? datastores.map(({ _id, name }) => ({ value: String(_id), label: name }))
      : Object.entries(LINK_STATES).map(([value, label]) => ({ value, label }));
  // Ticking appends the value and unticking removes it, so ["3"] becomes ["3", "4"] and back. With
  // the last box unticked the list is empty, which toFilters takes as unfinished rather than as a
  // filter that matches nothing.
  return (
    <div className="flex max-h-48 flex-col gap-1.5 overflow-y-auto py-1.5">
      {options.map(({ value, label }) => (
        <CheckboxField
          key={value}
          label={label}
          checked={values.includes(value)}
          onChange={(isChosen) =>
            onChange(isChosen ? [...values, value] : values.filter((other) => other !== value))
          }
        />
      ))}
    </div>
  );
}
