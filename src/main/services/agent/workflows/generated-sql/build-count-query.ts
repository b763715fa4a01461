const LIMIT = /\sLIMIT\s+\d+(?:\s+OFFSET\s+\d+)?/gi;
const ORDER = /\sORDER\s+BY\s[^)]*?(?=\s(?:LIMIT|OFFSET)\s|$)/gi;
const SELECT_LIST = /\bSELECT\s[\s\S]*?\sFROM\s/i;

/** The statement that counts what another one finds. Of an unusual one it makes no valid SQL. */
export function buildCountQuery(sql: string): string {
  return sql.replace(LIMIT, "").replace(ORDER, "").replace(SELECT_LIST, "SELECT COUNT(*) AS count FROM ");
}
