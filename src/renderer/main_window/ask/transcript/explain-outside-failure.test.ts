/*
 * Pins which title each message leads to. Since the patterns overlap and the first match wins,
 * these rows also guard their order: a pattern that is moved or widened shows up here as a wrong
 * title.
 */
import { expect, it } from "vitest";
import { explainOutsideFailure } from "./explain-outside-failure.ts";

it.each([
  ["stream disconnected before completion: error decoding response body", "The connection was lost"],
  [
    "API Error: Connection lost mid-response. The response above may be incomplete.",
    "The connection was lost",
  ],
  ["Reached maximum number of turns (8)", "The assistant looked for too long"],
  ["Credit balance is too low", "Your subscription is used up for now"],
  ["There's an issue with the selected model (opus).", "Your account doesn’t have this model"],
  [
    "The model `gpt-5.5` does not exist or you do not have access to it.",
    "Your account doesn’t have this model",
  ],
  ["Not logged in · Please run /login", "You are not signed in to the assistant"],
  ["Please run /login · API Error: 401 Invalid API key", "You are not signed in to the assistant"],
  ["unexpected status 401 Unauthorized: Incorrect API key provided", "The key was refused"],
  ["API Error: 529 Overloaded", "The assistant’s service has a problem"],
  ["Claude Code process terminated by signal SIGKILL", "The assistant ended in the middle"],
])("explains what a program says: %s", (message, title) => {
  // The code is the same in every row and fits no pattern, so the message alone decides. No maker
  // is passed, and only titles are compared, not the advice below them.
  expect(explainOutsideFailure({ message, code: "claude_start_failed" }).title).toBe(title);
});
