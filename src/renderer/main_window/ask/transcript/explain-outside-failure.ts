import type { StreamError } from "../../../../../shared/channels/stream.ts";
import type { AnswerFailure } from "./find-failure.ts";

type Explanation = readonly [title: string, message: string];

/** By what its program or the main part says. The first that fits counts. */
const EXPLANATIONS: readonly (readonly [RegExp, Explanation])[] = [
  [
    /not_installed|executable was not found/i,
    ["The assistant was not found", "Its program is not where it should be on this computer."],
  ],
  [
    /policy|process_confinement/i,
    ["The assistant was not started", "Something keeps it from answering here. Its settings tell what."],
  ],
  [
    /timed[ _-]?out|timeout/i,
    ["The assistant didn’t answer in time", "Ask again. If that doesn’t help, check it in its settings."],
  ],
  [
    /billing_conflict/i,
    ["Nobody knows who pays", "There is a subscription and a key. Choose one of them in its settings."],
  ],
  [
    /auth|login|log in|logged in|sign in|signed in|api key|\b401\b/i,
    ["You are not signed in to the assistant", "Its settings tell how to sign in. Then ask again."],
  ],
  [
    /usage.?limit|rate.?limit|quota|\b429\b/i,
    ["Your subscription is used up for now", "Wait until it counts anew, or choose another model."],
  ],
  [
    /_exited$|ended with/i,
    ["The assistant ended in the middle", "Its program stopped by itself. Ask again."],
  ],
];

/** Why an assistant outside gave no answer, and what to do about it. */
export function explainOutsideFailure({
  code = "",
  message,
}: Pick<StreamError, "code" | "message">): AnswerFailure {
  const told = `${message} ${code}`;
  const [title, explanation] = EXPLANATIONS.find(([pattern]) => pattern.test(told))?.[1] ?? [
    "The assistant could not answer",
    message,
  ];
  return { title, message: explanation, settings: "connections" };
}
