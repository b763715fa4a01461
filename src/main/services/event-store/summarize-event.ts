/*
 * Puts an event into one line for the history, from its type and whatever its data happens to
 * hold. A table gives the formatter for types with a wording of their own; for others the verb at
 * the end of the type is joined to the subject found in the data. Formatters treat each member as
 * possibly absent or of the wrong kind, and return an empty text when they have nothing to say,
 * upon which the type itself is shown. The small helpers at the end find labels, count and join
 * the parts.
 */
import { filledTextOf, isRecord, type PlainRecord } from "../../../../shared/values.ts";
import { sanitizeErrorText } from "../../libs/sanitize-error-text.ts";

type Formatter = (data: PlainRecord) => string;

const BYTES_PER_MEGABYTE = 1_048_576;
const SEPARATOR = " — ";
const NUMBERS = new Intl.NumberFormat("en-US");

/**
 * Filled while the module loads, by functions declared further down. That works because function
 * declarations are hoisted; as constants they wouldn't exist yet.
 */
const FORMATTERS: Readonly<Record<string, Formatter>> = {
  ...formattersOfRun("import", "Import"),
  ...formattersOfRun("update", "Update"),
  ...formattersOfRun("reparse", "Reparse"),
  "import.stage.started": (data) => join(filledTextOf(data.stage) ?? "Stage", "started"),
  "import.stage.completed": (data) => join(filledTextOf(data.stage) ?? "Stage", "completed"),
  "datastore.delete.started": (data) => `Deletion of ${labelOfDeletion(data)}`,
  "datastore.delete.completed": (data) => `${labelOfDeletion(data)} deleted`,
  "datastore.delete.failed": summarizeFailedDeletion,
  "datastore.tail-prune.completed": summarizeTailPrune,
  "agent.budget.warning": (data) => filledTextOf(data.message) ?? "",
  "agent.context.assembly": summarizeContextAssembly,
  "agent.execution.started": labelOfAgent,
  "agent.execution.completed": summarizeCompletedRun,
  "agent.execution.failed": (data) => join(labelOfAgent(data), textOfError(data.error) ?? "failed"),
  "agent.execution.cancelled": (data) => join(labelOfAgent(data), "cancelled"),
  "agent.stream.aborted": (data) => join(labelOfAgent(data), "cancelled"),
  "agent.tool.invoke": withVerb("called"),
  "agent.tool.result": withVerb("answered"),
  "inbox.run.started": ({ artifactPath }) => filledTextOf(artifactPath)?.split(/[\\/]/).at(-1) ?? "",
  "vault.renamed": (data) =>
    `${filledTextOf(data.oldName) ?? "Vault"} renamed to ${filledTextOf(data.newName) ?? "?"}`,
};

/** One line on what happened. An event about which nothing can be said is called by its type. */
export function summarizeEvent(type: string, data: PlainRecord): string {
  // Looks at own members alone, or a type named "constructor" would find a function of
  // Object.prototype.
  const format = Object.hasOwn(FORMATTERS, type) ? FORMATTERS[type] : formatterOfVerb(type);
  // An empty text must lead to the type as well, which ?? would not do.
  return format?.(data) || type;
}

/** Most types end in what became of their subject, such as "collection.created". */
function formatterOfVerb(type: string): Formatter | undefined {
  // "collection.created" gives "created", while "local-utility.terminal" gives no verb and hence
  // no formatter.
  const [verb] = /[a-z]+ed$|sent$/.exec(type) ?? [];
  return verb === undefined ? undefined : withVerb(verb);
}

function formattersOfRun(kind: "import" | "update" | "reparse", name: string): Record<string, Formatter> {
  // A datastore's name stands alone, as in "Letters"; a datasource's gets the kind of run, as in
  // "gmail import".
  const label = (data: PlainRecord) => labelOfDatastore(data) ?? labelOfDatasource(data, kind);
  return {
    [`${kind}.started`]: (data) => label(data) ?? name,
    // "completed" is said just where no label is known. With one, the number of blocks tells
    // enough: "Letters — 5 blocks".
    [`${kind}.completed`]: (data) => join(label(data) ?? `${name} completed`, countBlocks(data)),
    // With a stage it reads "Letters — failed at parsing — Bad date", without one "Letters failed
    // — Bad date".
    [`${kind}.failed`]: (data) =>
      filledTextOf(data.stage)
        ? join(label(data) ?? name, `failed at ${data.stage}`, textOfError(data.error))
        : join(`${label(data) ?? name} failed`, textOfError(data.error)),
    [`${kind}.cancelled`]: (data) => join(label(data) ?? name, "cancelled"),
  };
}

function countBlocks(data: PlainRecord): string | undefined {
  // Counts in the statistics override those of the same name beside them; spreading undefined adds
  // nothing.
  const { rootBlockCount, blockCount } = { ...data, ...statisticsOf(data) };
  // A count of notes without one of blocks is not shown.
  if (typeof blockCount !== "number") return undefined;
  const blocks = count(blockCount, "block");
  return typeof rootBlockCount === "number" ? `${count(rootBlockCount, "note")} → ${blocks}` : blocks;
}

function summarizeFailedDeletion(data: PlainRecord): string {
  const label = labelOfDeletion(data);
  // Being blocked by another operation is told as waiting; any other code gives the error's text
  // or a plain "deletion failed".
  if (data.errorCode !== "OPERATION_IN_PROGRESS")
    return join(label, filledTextOf(data.error) ?? "deletion failed");
  const operation = isRecord(data.conflict) ? filledTextOf(data.conflict.operationType) : undefined;
  return join(label, operation ? `waiting for ${operation} to finish` : "another operation is still running");
}

function summarizeTailPrune(data: PlainRecord): string {
  // 3,145,728 bytes give "3.0", and a missing number gives "0.0".
  const megabytes = (numberOf(data.reclaimedBytes) / BYTES_PER_MEGABYTE).toFixed(1);
  const pruned = [
    count(numberOf(data.snapshotPrunedCount), "snapshot"),
    count(numberOf(data.dataArchivePrunedCount), "archive"),
  ];
  // Zeros and values that are no numbers drop out: 2 skipped and 0 failed leave " (2 skipped)",
  // and nothing left means no brackets.
  const left = [
    data.skippedCount && typeof data.skippedCount === "number" && `${data.skippedCount} skipped`,
    data.errorCount && typeof data.errorCount === "number" && `${data.errorCount} failed`,
  ].filter(Boolean);
  const rest = left.length > 0 ? ` (${left.join(", ")})` : "";
  return `${pruned.join(" + ")} reclaimed — ${megabytes} MB${rest}`;
}

function summarizeContextAssembly(data: PlainRecord): string {
  const sources: readonly PlainRecord[] = Array.isArray(data.sources) ? data.sources : [];
  const estimated = isRecord(data.budget) && isRecord(data.budget.estimated) ? data.budget.estimated : {};
  // The nested budget goes first, the flat attribute is the fallback, and without either the line
  // says 0.
  const tokens = estimated.totalTokens ?? data["kestrune.context.estimated_total_tokens"];
  // The keys are matched against the type of a source, the values are the words shown, and their
  // order is that of the line.
  const kinds = { retrieval: "retrieval", derived: "derived", attachment: "attachments" };
  const selections = Object.entries(kinds).flatMap(([kind, label]) => {
    // Takes the first source of a kind, and passes over entries that are null.
    const source = sources.find((entry) => entry?.type === kind);
    const selected = numberOf(source?.selectedCount);
    const reason = filledTextOf(source?.selectionReason);
    // What was selected goes before any reason. With nothing selected the reason is shown, as in
    // "attachments too large", unless it is "disabled".
    if (selected > 0) return [`${label} ${selected}`];
    return reason && reason !== "disabled" ? [`${label} ${reason}`] : [];
  });
  const totals = [`${formatNumber(sources.length)} sources`, `${formatNumber(numberOf(tokens))} est. tokens`];
  return join("Context assembly", [...totals, ...selections].join(", "));
}

function summarizeCompletedRun(data: PlainRecord): string {
  const errorSteps = numberOf(data["kestrune.run.error_step_count"]);
  const refusedCalls = numberOf(data["kestrune.run.tool_not_allowed_count"]);
  // Refused calls are taken off the failures, so that none is told twice: 3 failures with 1
  // refusal give 2 failing tools. A result of zero or less is left out below.
  const failingTools = numberOf(data["kestrune.run.tool_failure_count"]) - refusedCalls;
  const troubles = [
    ...(errorSteps > 0 ? [count(errorSteps, "error step")] : []),
    ...(failingTools > 0 ? [count(failingTools, "failing tool")] : []),
    ...(refusedCalls > 0 ? [count(refusedCalls, "refused step")] : []),
  ];
  // Without troubles the condition is false, which join drops, and the label stands alone.
  return join(labelOfAgent(data), troubles.length > 0 && `completed with ${troubles.join(", ")}`);
}

/** What an event is about, what became of it, and how large it is. */
function withVerb(verb: string): Formatter {
  return (data) => {
    const subject = labelOfSubject(data);
    // The empty text makes summarizeEvent show the type, since a verb without a subject would say
    // little.
    if (!subject) return "";
    // Events spell these members in camel case or in snake case; the first goes before the second.
    const bytes = data.byteCount ?? data.byte_count;
    const tokens = data.tokenEstimate ?? data.token_estimate;
    return join(
      `${subject} ${verb}`,
      typeof bytes === "number" && count(bytes, "byte"),
      typeof tokens === "number" && count(tokens, "token"),
      filledTextOf(data.refusalReason ?? data.refusal_reason),
    );
  };
}

function labelOfSubject(data: PlainRecord): string | undefined {
  const { vault, displayName, sourceKind } = data;
  // The order is the precedence: what was named for people to read comes first, a bare taskId
  // last.
  return firstText(
    displayName,
    labelOfDatastore(data),
    isRecord(vault) ? vault.name : undefined,
    data["gen_ai.tool.name"],
    data.taskName,
    sourceKind,
    data.taskId,
  );
}

function labelOfAgent(data: PlainRecord): string {
  const job = isRecord(data.job) ? data.job : {};
  // Ids step in for a missing name, and the fixed text ensures that a run has some label.
  return firstText(data.agentName, data.agentId, job.agentId, data.executionId) ?? "agent run";
}

function labelOfDatastore(data: PlainRecord): string | undefined {
  const { datastore, result } = data;
  return firstText(
    data.datastoreName,
    data.name,
    isRecord(datastore) ? datastore.name : undefined,
    isRecord(result) ? result.datastoreName : undefined,
  );
}

function labelOfDatasource({ datasourceName }: PlainRecord, kind: string): string | undefined {
  return filledTextOf(datasourceName) && `${datasourceName} ${kind}`;
}

function labelOfDeletion(data: PlainRecord): string {
  // An id of 7 gives "datastore #7", a missing one "datastore #?".
  return labelOfDatastore(data) ?? `datastore #${data.datastoreId ?? "?"}`;
}

function statisticsOf({ statistics }: PlainRecord): PlainRecord | undefined {
  if (!isRecord(statistics)) return undefined;
  // Statistics may be nested under the datastore or lie flat.
  return isRecord(statistics.datastore) ? statistics.datastore : statistics;
}

/**
 * Takes an error as plain text or as a record with a message, and sanitizes it before it gets into
 * a summary.
 */
function textOfError(error: unknown): string | undefined {
  const text = filledTextOf(isRecord(error) ? error.message : error);
  return text && sanitizeErrorText(text);
}

/**
 * Drops false, undefined and empty parts, so callers can pass optional ones without leaving a
 * stray separator.
 */
function join(...parts: readonly (string | false | undefined)[]): string {
  return parts.filter(Boolean).join(SEPARATOR);
}

/**
 * Just 1 is singular: "1 note", "0 snapshots", "1,234 blocks".
 */
function count(amount: number, singular: string): string {
  return `${formatNumber(amount)} ${singular}${amount === 1 ? "" : "s"}`;
}

function formatNumber(amount: number): string {
  return NUMBERS.format(amount);
}

/**
 * Anything that is no number counts as 0, numerals in a string included.
 */
function numberOf(value: unknown): number {
  return typeof value === "number" ? value : 0;
}

function firstText(...values: readonly unknown[]): string | undefined {
  return values.map(filledTextOf).find(Boolean);
}
