import { readFileSync } from "node:fs";

/**
 * A test's answers in place of the user's: a JSON file, read anew for each dialog, that maps a dialog's title or
 * message to a button's label or to a list of paths.
 */
export function scriptedAnswer(
  file: string | undefined,
  ...names: readonly (string | undefined)[]
): string | string[] | undefined {
  if (!file) return undefined;
  const answers: Record<string, string | string[]> = JSON.parse(readFileSync(file, "utf8"));
  const name = names.find((each) => each !== undefined && Object.hasOwn(answers, each));
  return name === undefined ? undefined : answers[name];
}
