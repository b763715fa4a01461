/*
 * Defines what a column filter may look like and carries it between three forms: the text in an
 * address, the condition being edited, and the filters that a query takes. OPERATORS is the common
 * ground, since it decides which operators a kind of column offers and how many values they need.
 * parseConditions admits what fits that table, newCondition and withOperator keep a condition in
 * shape during editing, and toFilters converts it at the end. A condition may be unfinished at any
 * time; it then yields no filter instead of an error.
 */
import type { UiFilter, UiFilterOperator } from "../../../../../../shared/data-grid/ui-records.ts";
import { startOfDay } from "../browse-route.ts";
import { BLOCK_COLUMNS, type ColumnKind } from "./block-columns.ts";

/** A filter on a column as the user states it. It may lack its value still. */
export interface Condition {
  readonly field: string;
  readonly operator: UiFilterOperator;
  /** A text, a day, or one of two days; several where one of them is enough. */
  readonly value: string | readonly string[];
}

/** What asks for a value of its own kind beside the operator. */
export type ValueForm = "one" | "two" | "several" | "none";

interface OperatorChoice {
  readonly operator: UiFilterOperator;
  readonly label: string;
  readonly form: ValueForm;
}

const choice = (operator: UiFilterOperator, label: string, form: ValueForm = "one"): OperatorChoice => ({
  operator,
  label,
  form,
});

/**
 * The form "none" lets these two count as complete without a value.
 */
const HAS_VALUE = [choice("isNotNull", "is there", "none"), choice("isNull", "is missing", "none")];
const AMONG = [choice("in", "is one of", "several"), choice("nin", "is none of", "several")];

/**
 * The order matters beyond the menu: newCondition takes the first entry of a kind as its default,
 * so a new time condition starts with "since".
 */
export const OPERATORS: Readonly<Record<ColumnKind, readonly OperatorChoice[]>> = {
  text: [
    choice("contains", "contains"),
    choice("startsWith", "begins with"),
    choice("endsWith", "ends with"),
    choice("eq", "is"),
    choice("neq", "is not"),
    ...HAS_VALUE,
  ],
  time: [choice("gte", "since"), choice("lt", "before"), choice("between", "between", "two"), ...HAS_VALUE],
  number: [
    choice("eq", "is"),
    choice("neq", "is not"),
    choice("gt", "is more than"),
    choice("gte", "is at least"),
    choice("lt", "is less than"),
    choice("lte", "is at most"),
    choice("between", "lies between", "two"),
  ],
  flag: [choice("eq", "is")],
  source: AMONG,
  "link-state": AMONG,
};

export const columnOf = (field: string) => BLOCK_COLUMNS.find(({ id }) => id === field);

/**
 * An unknown column is treated as text and an operator that its kind does not offer as taking one
 * value, so this gives an answer for any condition.
 */
export function formOf({ field, operator }: Condition): ValueForm {
  const kind = columnOf(field)?.kind ?? "text";
  return OPERATORS[kind].find((choice) => choice.operator === operator)?.form ?? "one";
}

export function newCondition(field: string): Condition {
  const kind = columnOf(field)!.kind;
  // The cast states that a kind has at least one operator; an empty list in OPERATORS would make
  // this throw.
  const [{ operator, form }] = OPERATORS[kind] as [OperatorChoice];
  // A flag starts with "true" and therefore filters at once, while the empty text or list of the
  // other kinds filters nothing until it is filled in.
  return { field, operator, value: kind === "flag" ? "true" : form === "several" ? [] : "" };
}

/** The same condition with another operator: its value stays as far as it fits. */
export function withOperator(condition: Condition, operator: UiFilterOperator): Condition {
  const next = { ...condition, operator };
  // Going from "since" with "2024-03-01" to "between" gives ["2024-03-01", ""], and going back
  // takes the first entry again. A list of chosen values survives just between operators that both
  // take several.
  const values = [condition.value].flat();
  switch (formOf(next)) {
    case "several":
      return { ...next, value: formOf(condition) === "several" ? values : [] };
    case "two":
      return { ...next, value: [values[0] ?? "", values[1] ?? ""] };
    case "none":
      return { ...next, value: "" };
    default:
      return { ...next, value: values[0] ?? "" };
  }
}

/** None for a condition that still lacks its value. */
export function toFilters(condition: Condition): UiFilter[] {
  const { field, operator } = condition;
  const form = formOf(condition);
  if (form === "none") return [{ field, operator }];
  // Texts that do not convert come out as undefined, which is what the next check looks for.
  const values = [condition.value].flat().map((text) => toValue(field, text));
  // The length needs its own check because `every` is true for an empty list.
  const isComplete = values.length > 0 && values.every((value) => value !== undefined);
  if (!isComplete) return [];
  if (form !== "two") return [{ field, operator, value: form === "one" ? values[0] : values }];
  const [from, to] = values;
  // Whoever names the last day means all of it.
  const end: UiFilter =
    columnOf(field)?.kind === "time"
      ? { field, operator: "lt", value: startOfDay(condition.value[1]!, 1) }
      : { field, operator: "lte", value: to };
  return [{ field, operator: "gte", value: from }, end];
}

/** What an address says, as far as it makes sense. */
export function parseConditions(text: string | undefined): Condition[] {
  try {
    // A missing text counts as an empty list. Broken JSON ends in the catch and JSON that is no
    // list in the other branch, so the caller gets an array either way.
    const conditions: unknown = JSON.parse(text ?? "[]");
    return Array.isArray(conditions) ? conditions.filter(isCondition) : [];
  } catch {
    return [];
  }
}

function isCondition(value: unknown): value is Condition {
  // The cast is only for reading: null, numbers and other strays have no field, so the lookup
  // finds no column and they are dropped.
  const condition = value as Condition | null;
  const column = columnOf(condition?.field ?? "");
  const isKnown = column && OPERATORS[column.kind].some(({ operator }) => operator === condition?.operator);
  // An empty list passes, as it is a valid unfinished condition. Comparing with true also turns
  // the undefined of an unknown column into false.
  return isKnown === true && [condition!.value].flat().every((text) => typeof text === "string");
}

function toValue(field: string, text: string): unknown {
  // Has to come before the conversions, since Number(" ") is 0 and a blank would otherwise filter
  // by zero.
  if (text.trim() === "") return undefined;
  switch (columnOf(field)?.kind) {
    case "time":
      return startOfDay(text);
    case "number":
    case "source":
      // "3" becomes 3, while "many" becomes NaN and so counts as no value.
      return Number.isFinite(Number(text)) ? Number(text) : undefined;
    case "flag":
      return text === "true";
    default:
      return text;
  }
}
