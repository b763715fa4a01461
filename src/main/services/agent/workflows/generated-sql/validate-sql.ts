/*
 * Judges an SQL statement by its text, without parsing or running it. validateSql merges the
 * options with the defaults and collects errors, which alone decide whether it is valid, and
 * warnings, which never do. Words, functions, patterns and parentheses are looked for in the raw
 * text, comments and literals included, whereas the limit is read from the outermost level alone.
 */
import { keepOutermostLevel } from "./keep-outermost-level.ts";

export interface SqlValidationOptions {
  /** In rows. */
  readonly maxLimit: number;
  /**
   * Measured in nested parentheses, so function calls count as well as subqueries.
   */
  readonly maxSubqueryDepth: number;
  readonly requireLimit: boolean;
  /**
   * Comes on top of the fixed list. Each entry has to be a single word, in any case: "DROP TABLE"
   * would never be found among the words of a statement.
   */
  readonly additionalBlockedOps: readonly string[];
}

export interface SqlValidation {
  readonly valid: boolean;
  readonly errors: readonly string[];
  readonly warnings: readonly string[];
}

export const DEFAULT_SQL_VALIDATION_OPTIONS: SqlValidationOptions = {
  maxLimit: 100,
  maxSubqueryDepth: 2,
  requireLimit: true,
  additionalBlockedOps: [],
};

export const BLOCKED_SQL_OPERATIONS = [
  "INSERT",
  "UPDATE",
  "DELETE",
  "DROP",
  "CREATE",
  "ALTER",
  "PRAGMA",
  "ATTACH",
  "DETACH",
  "VACUUM",
  "REINDEX",
  "ANALYZE",
  "EXPLAIN",
] as const;

/**
 * Looked for in the lower-cased text, also within longer words, so a new entry has to be in lower
 * case.
 */
export const BLOCKED_SQL_FUNCTIONS = [
  "load_extension",
  "writefile",
  "readfile",
  "edit",
  "fts3_tokenizer",
] as const;

export const INTERNAL_SQLITE_TABLES = [
  "sqlite_master",
  "sqlite_schema",
  "sqlite_temp_master",
  "sqlite_temp_schema",
] as const;

/**
 * None may have the g flag: test() would then remember its last position and could miss a match in
 * the next statement. The (?!\d) keeps "1=10" from being taken for "1=1".
 */
const INJECTION_PATTERNS = [
  /;\s*--/,
  /['"]\s*OR\s*['"]?1['"]?\s*=\s*['"]?1(?!\d)/i,
  /\b(?:UNION(?:\s+ALL)?|INTERSECT|EXCEPT)\s+SELECT\b/i,
  /['"]\s*;\s*DROP\b/i,
];

/**
 * In lower case, as the text that they are compared with. A column without its table's name
 * doesn't count.
 */
const INDEXED_COLUMNS = ["block.content", "block.property_text", "block.annotations_text"];

/** Whether a statement that a model wrote may run: a single query that only reads, and not too much. */
export function validateSql(sql: string, options: Partial<SqlValidationOptions> = {}): SqlValidation {
  const settings = { ...DEFAULT_SQL_VALIDATION_OPTIONS, ...options };
  const errors = findErrors(sql, settings);
  return { valid: errors.length === 0, errors, warnings: findWarnings(sql) };
}

export function isSelectStatement(sql: string): boolean {
  // No comment can be read in two ways, or a line of dashes would take for ever.
  return /^(?:\s|--[^\n]*\n|\/\*(?:[^*]|\*(?!\/))*\*\/)*select/i.test(sql);
}

/** How many rows the whole statement gives at most. Undefined unless that is written in digits. */
export function extractLimitValue(sql: string): number | undefined {
  // Digits must be followed by OFFSET, a semicolon or the end, so "LIMIT 10*100" gives undefined.
  // Of "LIMIT 10, 150" it takes 150, because the first number is the offset. A LIMIT in
  // parentheses has become dots by then and isn't found.
  const limit = /\bLIMIT\s+(?:[^,\s]+\s*,\s*)?(\d+)(?:\s+OFFSET\b.*)?\s*;?\s*$/is.exec(
    keepOutermostLevel(sql),
  );
  return limit ? Number(limit[1]) : undefined;
}

/** Every parenthesis counts, wherever it stands. */
export function measureSubqueryDepth(sql: string): number {
  // In "IN (SELECT max(abs(1)))" the depth rises to 3 before it falls back to 0.
  let depth = 0;
  let deepest = 0;
  for (const character of sql) {
    if (character === "(") depth += 1;
    if (character === ")") depth -= 1;
    deepest = Math.max(deepest, depth);
  }
  return deepest;
}

/**
 * No check stops the others, so one call reports everything that is wrong, in this fixed order.
 */
function findErrors(
  sql: string,
  { maxLimit, maxSubqueryDepth, requireLimit, additionalBlockedOps }: SqlValidationOptions,
): string[] {
  const lowerCased = sql.toLowerCase();
  // Whole words, with "_" as part of them: a column "created_at" isn't taken for CREATE. A text
  // without words gives null, from which Set makes an empty set.
  const words = new Set(lowerCased.match(/\w+/g));
  const isNamed = (word: string) => words.has(word.toLowerCase());
  const limit = extractLimitValue(sql);
  const depth = measureSubqueryDepth(sql);
  return [
    ...(isSelectStatement(sql) ? [] : ["Only SELECT queries are allowed"]),
    ...[...BLOCKED_SQL_OPERATIONS, ...additionalBlockedOps]
      .filter(isNamed)
      .map((word) => `Blocked operation: ${word}`),
    ...BLOCKED_SQL_FUNCTIONS.filter((name) => lowerCased.includes(name)).map(
      (name) => `Dangerous function blocked: ${name}`,
    ),
    ...(limit === undefined && requireLimit ? ["Query must include LIMIT clause"] : []),
    ...(limit !== undefined && limit > maxLimit
      ? [`LIMIT value ${limit} exceeds maximum of ${maxLimit}`]
      : []),
    ...(depth > maxSubqueryDepth ? [`Subquery depth ${depth} exceeds maximum of ${maxSubqueryDepth}`] : []),
    ...(INJECTION_PATTERNS.some((pattern) => pattern.test(sql))
      ? ["Potential SQL injection pattern detected"]
      : []),
    ...INTERNAL_SQLITE_TABLES.filter(isNamed).map(
      (name) => `Access to internal SQLite table '${name}' is not permitted`,
    ),
  ];
}

function findWarnings(sql: string): string[] {
  const lowerCased = sql.toLowerCase();
  // Both only have to occur somewhere in the statement, not in the same condition.
  const searchesWithLike =
    lowerCased.includes("like") && INDEXED_COLUMNS.some((column) => lowerCased.includes(column));
  return [
    ...(/\bselect\s+\*/.test(lowerCased)
      ? ["SELECT * may return unnecessary data; consider specifying columns"]
      : []),
    ...(/\blike\s+['"]%/.test(lowerCased) ? ["Leading wildcard in LIKE may cause slow queries"] : []),
    ...(searchesWithLike ? ["Consider using FTS5 (fts_block) instead of LIKE for text search"] : []),
  ];
}
