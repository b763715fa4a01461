/*
 * Checks that an explanation replaces quoted names of the user's files but keeps well-known ones,
 * while the message stays as it was.
 */
import { expect, it } from "vitest";
import { explainFailure } from "./explain-failure.ts";
import { normalizeWorkerError } from "./worker-execution-error.ts";

// In the third case `Ann.db` goes and `chat.db` stays, both within one text.
it.each([
  ["“Ann.vcf” is incomplete.", "The file is incomplete."],
  ['Open Finder.\n3. Uncheck "Encrypt local backup"', 'Open Finder.\n3. Uncheck "Encrypt local backup"'],
  ["“Ann.db” is none. It is the file “chat.db”.", "The file is none. It is the file “chat.db”."],
])("keeps of a refusal what isn't the person's own: %s", (message, explanation) => {
  const error = normalizeWorkerError(Object.assign(new Error(message), { code: "UnusableExportError" }));
  expect(explainFailure(error, { type: "data", data: {} })).toMatchObject({ message, explanation });
});
