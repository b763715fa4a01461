/*
 * Builds the two texts for the model that writes the query. The instructions depend only on the
 * schema and on fixed rules and examples, while the prompt carries what changes with each
 * question, including the current time. What the rules ask for has to agree with validateSql,
 * which judges such statements by the same default limits.
 */
import { DEFAULT_SQL_VALIDATION_OPTIONS } from "../generated-sql/validate-sql.ts";
import { FEW_SHOT_SQL_EXAMPLES } from "./few-shot-sql-examples.ts";
import type { QuestionWithSchema, SchemaContext } from "./load-schema-context-step.ts";

/**
 * Taken from the validator's defaults, so that a change there reaches the rules by itself.
 */
const { maxLimit, maxSubqueryDepth } = DEFAULT_SQL_VALIDATION_OPTIONS;

/**
 * Several rules keep the model clear of refusals: WITH fails the check for SELECT, and UNION
 * SELECT counts as an injection pattern. An alias would hide the table's name from a condition
 * such as "block.datastore = ?" that is added later. The _id is needed again after the run, to
 * find the place of each row's text.
 */
const RULES = [
  "Write one SELECT statement for SQLite. It begins with SELECT: no WITH, UNION, INTERSECT or EXCEPT.",
  `End it with LIMIT and a number of at most ${maxLimit}.`,
  `Nest parentheses at most ${maxSubqueryDepth} deep.`,
  "Give tables no aliases.",
  "Select block._id, block.content, block.source_uid and datastore.name AS datastore_name: the answer cites them.",
  "fts_block finds any three characters or more. Of it, only MATCH and rowid can be used: neither rank nor snippets.",
  "It knows only plain hyphens, straight apostrophes and single blanks.",
  `Alternatives stand in one MATCH: '"boat" OR "ship"'.`,
  "Only the user's question says what to look for. The scope is added later: write no conditions for it.",
];

/**
 * The keys are the same as in the examples that describeSqlTask writes; change both together.
 */
const ANSWER_FORMAT = `Answer with one JSON object and nothing else:
{"sql": "...", "parameters": [], "explanation": "what the statement finds", "confidence": 0.9, "confidenceReason": "why"}
confidence says from 0 to 1 how sure you are that the statement finds what the user means.`;

/** What a model has to know to write the query that a question needs. */
export function describeSqlTask(question: QuestionWithSchema): { instructions: string; prompt: string } {
  const { userQuery, keywords = [], resultLimit, schemaContext, _scopeDescription } = question;
  // Each example ends with an answer in exactly the form that ANSWER_FORMAT demands.
  // JSON.stringify escapes the quotes and line breaks in the SQL, so the model sees valid JSON.
  const examples = FEW_SHOT_SQL_EXAMPLES.map(
    (example) =>
      `Question: ${example.question}\nReasoning: ${example.reasoning}\n${JSON.stringify({
        sql: example.sql,
        parameters: [],
        explanation: example.explanation,
        confidence: 0.9,
        confidenceReason: "The question is clear",
      })}`,
  );
  return {
    instructions: [
      "You write SQL that finds what a user asks for in a personal knowledge base.",
      `TABLES:\n${describeTables(schemaContext)}`,
      `HINTS:\n${toList(schemaContext.hints)}`,
      `RULES:\n${toList(RULES)}`,
      `EXAMPLES:\n${examples.join("\n\n")}`,
      ANSWER_FORMAT,
    ].join("\n\n"),
    prompt: [
      `Question: ${userQuery}`,
      ...(keywords.length > 0 ? [`Keywords: ${keywords.join(", ")}`] : []),
      `Rows wanted: ${resultLimit}`,
      _scopeDescription,
      `Now: ${new Date().toISOString()}`,
    ].join("\n"),
  };
}

/**
 * Tables come first, each with a list of its columns as "- name type: purpose", then the joins,
 * one to a line.
 */
function describeTables({ entities, relationships }: SchemaContext): string {
  const tables = Object.values(entities).map(({ tableName, purpose, columns }) => {
    const described = columns.map((column) => `${column.name} ${column.type}: ${column.purpose}`);
    return `${tableName}: ${purpose}\n${toList(described)}`;
  });
  const joins = Object.values(relationships).map(
    ({ description, joinPath }) => `${description}: ${joinPath}`,
  );
  return [...tables, ...joins].join("\n");
}

function toList(lines: readonly string[]): string {
  return lines.map((line) => `- ${line}`).join("\n");
}
