import { countPlaceholders } from "./inject-scope-clauses.ts";
import { keepOutermostLevel } from "./keep-outermost-level.ts";

const LIMIT = /\sLIMIT\s+\d+(?:\s+OFFSET\s+\d+)?/gi;
const ORDER = /\sORDER\s+BY\s[^)]*?(?=\s(?:LIMIT|OFFSET)\s|$)/gi;
const SELECT_LIST = /\bSELECT\s[\s\S]*?\sFROM\s/i;
/** Here several rows become one, which only the whole statement tells. */
const MERGING = /\bSELECT\s+DISTINCT\b|\bGROUP\s+BY\b/i;

/** The statement that counts what another one finds, by the same parameters. Of an unusual one it makes no valid SQL. */
export function buildCountQuery(sql: string): string {
  const unlimited = sql.replace(LIMIT, "");
  const all = unlimited.replace(ORDER, "");
  const short = all.replace(SELECT_LIST, "SELECT COUNT(*) AS count FROM ");
  const isComplete = countPlaceholders(short) === countPlaceholders(sql);
  return isComplete && !MERGING.test(keepOutermostLevel(all))
    ? short
    : `SELECT COUNT(*) AS count FROM (${unlimited.replace(/;\s*$/, "")})`;
}
