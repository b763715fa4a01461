/** Code as markdown, in a fence that is longer than any in the code. */
export function fenceCode(code: string, language: string): string {
  let fence = "```";
  while (code.includes(fence)) fence += "`";
  return `${fence}${language}\n${code}\n${fence}`;
}
