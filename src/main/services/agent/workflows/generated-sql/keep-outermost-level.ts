// An open comment reaches to the end of the statement.
const LITERAL = /'(?:[^']|'')*'|"(?:[^"]|"")*"|`(?:[^`]|``)*`|\[[^\]]*\]/;
const COMMENT = /--[^\n]*|\/\*[\s\S]*?(?:\*\/|$)/;
/** With what is quoted as its first group, and a comment as its second. */
export const SQL_TOKEN = new RegExp(`(${LITERAL.source})|(${COMMENT.source})|[\\s\\S]`, "g");
const HIDDEN = "·";

/**
 * The statement with a dot for each character in parentheses and literals, and blanks in place of comments. Whatever is
 * found in it stands at the same place in the statement.
 */
export function keepOutermostLevel(sql: string): string {
  let depth = 0;
  return sql.replace(SQL_TOKEN, (token: string, literal?: string, comment?: string) => {
    if (token === ")") depth = Math.max(0, depth - 1);
    const isHidden = literal !== undefined || depth > 0 || token === "(" || token === ")";
    if (token === "(") depth += 1;
    if (comment !== undefined) return " ".repeat(comment.length);
    return isHidden ? HIDDEN.repeat(token.length) : token;
  });
}
