/*
 * Turns an importer's options into form fields and their values into settings. What was chosen is
 * a record keyed by setting, completed with the values at first where one is missing. A change in
 * a field is turned into the option's own type and written to the import draft together with the
 * other choices; the fields hold no copy of it, except for the raw text of name lists. The same
 * defaults tell which settings are unusual, and so whether the options start unfolded.
 */
import { useState } from "react";
import type { UiDatastore } from "../../../../shared/data-grid/ui-datastore.ts";
import type {
  ImportOption,
  ImportOptionValue,
} from "../../../../shared/datasources/datasource-descriptor.ts";
import { countOf } from "../formats/numbers.ts";
import { CheckboxField } from "../primitives/checkbox.tsx";
import { Labelled, TextArea } from "../primitives/field.tsx";
import { Select } from "../primitives/select.tsx";
import { changeDraft } from "./import-draft.ts";

export type ChosenOptions = Readonly<Record<string, ImportOptionValue>>;

/**
 * A deeper level that was already chosen is still offered, see listDepths.
 */
const DEEPEST_OFFERED = 5;

/** What is set when nobody chooses anything. */
function valueAtFirst(option: ImportOption): ImportOptionValue {
  // An option without a kind is a checkbox.
  if (option.kind === undefined) return option.isOnAtFirst;
  // For a depth, null means that there is no limit, shown as "All".
  return option.kind === "names" ? [] : null;
}

/** All settings that can be chosen, as they were. */
export const settingsOf = (
  options: readonly ImportOption[] = [],
  chosen: ChosenOptions = {},
): ChosenOptions =>
  Object.fromEntries(
    options.map((option) => [option.setting, chosen[option.setting] ?? valueAtFirst(option)]),
  );

/** Those that differ from what is set at first. */
export const findUnusual = (options: readonly ImportOption[] = [], chosen: ChosenOptions): ChosenOptions =>
  Object.fromEntries(
    options
      .filter((option) => JSON.stringify(chosen[option.setting]) !== JSON.stringify(valueAtFirst(option)))
      .map(({ setting }) => [setting, chosen[setting] ?? null]),
  );

/** What later imports of a source keep to. */
export const keptOptionsOf = (datastore: UiDatastore | undefined): ChosenOptions => ({
  ...(datastore?.metadata?.filesystemScanOptions as ChosenOptions | undefined),
  ...(datastore?.metadata?.["import.settings"] as ChosenOptions | undefined),
});

/** As the importer takes them: "/letters/drafts" for "./letters/drafts/ ". */
export const namesIn = (text: string): readonly string[] =>
  text
    .split("\n")
    .map((line) => line.trim().replaceAll("\\", "/"))
    .map((line) => line.replace(/^(?:\.?\/)+/, "/").replace(/(?:\/\*{0,2})+$/, ""))
    .filter(Boolean);

/** Why one of the names leaves nothing out. */
export function findFaultyName(names: readonly string[]): string | undefined {
  const faulty = names.find(
    (name) => name.includes("*") && !name.startsWith("/") && !/^\*(?:\.[^*/]*)?$/.test(name),
  );
  return faulty && `“${faulty}” fits nothing. A star can only stand before an ending, as in *.iso.`;
}

interface ImportOptionsProps {
  readonly options: readonly ImportOption[];
  readonly chosen: ChosenOptions;
}

/** A single one is in sight at once, more when they are asked for or differ from the usual. */
export function ImportOptions({ options, chosen }: ImportOptionsProps) {
  // Decided once, at the first render, so that the section doesn't fold or unfold while somebody
  // changes a value. The record should hold every setting, as settingsOf makes it: findUnusual
  // counts a missing one as different.
  const [isOpen] = useState(() => Object.keys(findUnusual(options, chosen)).length > 0);
  // The whole record is written each time, so the other settings have to be spread in or they
  // would be lost from it.
  const fields = options.map((option) => (
    <OptionField
      key={option.setting}
      option={option}
      value={chosen[option.setting] ?? valueAtFirst(option)}
      onChange={(value) => changeDraft({ options: { ...chosen, [option.setting]: value } })}
    />
  ));
  // One option stands without a fold, and none renders nothing.
  if (options.length < 2) return fields;
  return (
    <details open={isOpen}>
      <summary className="w-fit cursor-pointer rounded text-text-secondary hover:text-text-primary">
        Options
      </summary>
      <div className="mt-4 flex flex-col gap-5">{fields}</div>
    </details>
  );
}

interface OptionFieldProps {
  readonly option: ImportOption;
  readonly value: ImportOptionValue;
  readonly onChange: (value: ImportOptionValue) => void;
}

function OptionField({ option, value, onChange }: OptionFieldProps) {
  const { label, hint } = option;
  // The kind decides what type the value has, which the casts below rely on.
  switch (option.kind) {
    case "names":
      return <NamesField label={label} hint={hint} onChange={onChange} names={value as readonly string[]} />;
    case "depth":
      // The select works with strings, so null travels as "null" and is turned back before it
      // reaches the draft. Number("null") would give NaN.
      return (
        <Labelled label={label} hint={hint}>
          {({ id }) => (
            <Select
              id={id}
              className="w-fit"
              value={String(value)}
              options={listDepths(value as number | null)}
              onChange={(depth) => onChange(depth === "null" ? null : Number(depth))}
            />
          )}
        </Labelled>
      );
    default:
      return <CheckboxField label={label} hint={hint} checked={value === true} onChange={onChange} />;
  }
}

interface NamesFieldProps {
  readonly label: string;
  readonly hint: string | undefined;
  readonly names: readonly string[];
  readonly onChange: (names: readonly string[]) => void;
}

/**
 * The names only fill the text at first. After that the text leads, and the names are derived from
 * it.
 */
function NamesField({ names, onChange, ...field }: NamesFieldProps) {
  // As it is typed, with blanks and empty lines.
  const [text, setText] = useState(names.join("\n"));
  // The error is sought in the cleaned names, so blanks around a name don't count against it.
  return (
    <TextArea
      {...field}
      error={findFaultyName(names) ?? null}
      value={text}
      spellCheck={false}
      onChange={({ target }) => {
        // The raw text stays in the field while the cleaned names go up: "./a/" is kept as typed
        // and passed on as "/a". Showing the cleaned form would take away a slash or a new line as
        // soon as it is typed.
        setText(target.value);
        onChange(namesIn(target.value));
      }}
    />
  );
}

/** The first level is that of the folder's own files. */
function listDepths(chosen: number | null) {
  // Makes sure that the chosen depth is among the options: 8 raises the deepest from 5 to 8, null
  // leaves it at 5.
  const deepest = Math.max(DEEPEST_OFFERED, chosen ?? 0);
  // These count the levels below the folder, one fewer than the stored value. With a deepest of 5
  // they are 1 to 4, stored as "2" to "5"; "1" has its own entry.
  const levels = Array.from({ length: deepest - 1 }, (_, index) => index + 1);
  return [
    { value: "null", label: "All" },
    { value: "1", label: "None, only the files beside them" },
    ...levels.map((count) => ({ value: String(count + 1), label: countOf(count, "level") })),
  ];
}
