/*
 * Translates what an outside assistant's program reports into a title, advice and, where it helps,
 * a settings page. Message and code are joined to one text and tried against a list of patterns
 * from top to bottom. The first hit is the explanation; without one, the program's own message is
 * shown.
 */
import type { StreamError } from "../../../../../shared/channels/stream.ts";
import type { Maker } from "../../outside-assistants/makers.ts";
import type { AnswerFailure } from "./find-failure.ts";

interface Explanation extends AnswerFailure {
  /** What its program or the main part says. The first that fits counts. */
  readonly told: RegExp;
}

const settings = "connections";

/**
 * Has a name of its own because explainOutsideFailure compares with this very object to add the
 * maker's command. A copy in the list would break that.
 */
const SIGNED_OUT: Explanation = {
  told: /auth|login|log in|logged in|sign in|signed in|api key|\b401\b/i,
  title: "You are not signed in to the assistant",
  message: "Its settings tell how to sign in. Then ask again.",
  settings,
};

/**
 * Order matters, as the patterns overlap. "401 Unauthorized: Incorrect API key provided" fits both
 * the key and the sign-in entry, and the key entry stands first. "Please run /login · API Error:
 * 401 Invalid API key" is turned away there by its lookahead and reaches SIGNED_OUT. Put narrow
 * patterns above wide ones.
 */
const EXPLANATIONS: readonly Explanation[] = [
  {
    told: /not_installed|executable was not found/i,
    title: "The assistant was not found",
    message: "Its program is not where it should be on this computer.",
    settings,
  },
  {
    told: /policy|process_confinement/i,
    title: "The assistant was not started",
    message: "Something keeps it from answering here. Its settings tell what.",
    settings,
  },
  {
    told: /application ended/i,
    title: "Interrupted when Kestrune closed",
    message: "Tell the assistant to go on, or ask again.",
  },
  {
    told: /number of turns|max_turns/i,
    title: "The assistant looked for too long",
    message: "It has looked things up eight times without coming to an end. Ask for less at once.",
  },
  {
    told: /disconnected|connection|unable to connect|network|mid-response/i,
    title: "The connection was lost",
    message: "Ask again as soon as this computer is online.",
  },
  {
    told: /timed[ _-]?out|timeout/i,
    title: "The assistant didn’t answer in time",
    message: "Ask again. If that doesn’t help, check it in its settings.",
    settings,
  },
  {
    told: /billing_conflict/i,
    title: "Nobody knows who pays",
    message: "There is a subscription and a key. Choose one of them in its settings.",
    settings,
  },
  {
    told: /selected model|model .+ does not exist/i,
    title: "Your account doesn’t have this model",
    message: "Choose another one below, and ask again.",
  },
  {
    told: /usage.?limit|rate.?limit|quota|credit balance|\b429\b/i,
    title: "Your subscription is used up for now",
    message: "Wait until it counts anew, or choose another model.",
  },
  {
    // Claude also speaks of a key when it wants a sign-in.
    told: /^(?!.*log ?in).*api key/is,
    title: "The key was refused",
    message: "Enter it anew in the assistant’s settings, then ask again.",
    settings,
  },
  SIGNED_OUT,
  {
    told: /overloaded|server error|unavailable|\b5\d\d\b/i,
    title: "The assistant’s service has a problem",
    message: "Ask again in a few minutes, or choose another model.",
  },
  {
    told: /_exited$|ended with|process (?:exited|terminated)/i,
    title: "The assistant ended in the middle",
    message: "Its program stopped by itself. Ask again.",
  },
];

/** Why an assistant outside gave no answer, and what to do about it. */
export function explainOutsideFailure(
  { code = "", message }: Pick<StreamError, "code" | "message">,
  maker?: Pick<Maker, "signIn">,
): AnswerFailure {
  // The code comes last so that a pattern ending in `$`, such as `_exited$`, can match the end of
  // it.
  const told = `${message} ${code}`;
  const explanation = EXPLANATIONS.find((each) => each.told.test(told));
  // Nothing fits: the message goes through unchanged, and the settings are offered anyway.
  if (!explanation) return { title: "The assistant could not answer", message, settings };
  // Only the sign-in advice depends on the maker. Without one, the general sentence stays.
  if (explanation !== SIGNED_OUT || !maker) return explanation;
  return { ...explanation, message: `Enter “${maker.signIn}” in a terminal, then ask again.` };
}
