import { SQL_TOKEN } from "./keep-outermost-level.ts";
import type { SqlParameter } from "./where-clause-part.ts";

interface ParametrizedSql {
  readonly sql: string;
  readonly parameters: readonly SqlParameter[];
}

/** What stands before a text that is looked for, where blanks are single. */
const SEARCH = /(?:\b(?:MATCH|LIKE)|=|\bIN ?\() ?$/i;
/** More than the longest of these, with the character before it. */
const KEPT_CHARS = 10;

/** A statement whose words are all commands or names: of each text that it looks for, only a wildcard in front is left. */
interface CheckableSql {
  readonly sqlToCheck: string;
}

/**
 * The same statement with a "?" for each text that it looks for. These are values then beyond doubt, also where they read
 * like commands.
 */
export function moveTextsToParameters<Query extends ParametrizedSql>(query: Query): Query & CheckableSql {
  const given = [...query.parameters];
  const parameters: SqlParameter[] = [];
  const checked: string[] = [];
  let before = "";
  const sql = query.sql.replace(SQL_TOKEN, (token: string, quoted = "", comment = "", at = 0) => {
    const isTable = () => /^\s*\./.test(query.sql.slice(at + token.length));
    if (quoted.startsWith("'") && SEARCH.test(before) && !isTable()) {
      parameters.push(quoted.slice(1, -1).replaceAll("''", "'"));
      checked.push(quoted.startsWith("'%") ? "'%'" : "''");
      // Further texts of a list stand behind the same parenthesis.
      if (!before.endsWith("(")) before = "?";
      return "?";
    }
    checked.push(token);
    if (comment) return token;
    if (token === "?") parameters.push(...given.splice(0, 1));
    before = follow(before, token);
    return token;
  });
  // These say themselves which value they stand for.
  const isNumbered = /\?\d/.test(sql);
  if (isNumbered) return { ...query, sqlToCheck: query.sql };
  return { ...query, sql, sqlToCheck: checked.join(""), parameters: [...parameters, ...given] };
}

function follow(before: string, token: string): string {
  const isBlank = token.trim() === "";
  const adds = isBlank ? !/[ (]$/.test(before) : token !== "," || !before.endsWith("(");
  return adds ? (before + (isBlank ? " " : token)).slice(-KEPT_CHARS) : before;
}
