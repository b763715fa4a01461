/*
 * Checks what describeJob says of a job that has not ended and which remedy it offers, for a state
 * of the job paired with a trouble of the search by meaning. The rows vary one embedding job with
 * three of four tasks completed, hence the 75%.
 */
import { expect, it } from "vitest";
import { describeJob } from "./describe-job.ts";
import type { Job } from "./job.ts";

const OPENAI = { provider: "openai", name: "text-embedding-3-small" } as const;
/**
 * Holds only some fields of a job, hence the cast. With resumeAfter at null no sentence names a
 * time for the next try.
 */
const JOB = {
  augmentationType: "embedding",
  completedTasks: 3,
  failedTasks: 0,
  totalTasks: 4,
  status: "paused",
  pauseReason: null,
  resumeAfter: null,
} as unknown as Job;

// The pause by the user is paired with a refused key to show that the trouble is not told then. A
// fifth value replaces the OpenAI model.
it.each([
  [{ status: "running" }, null, "Being read, 75%", undefined],
  [{ status: "pending_resume" }, null, "Waits for its turn", undefined],
  [{ pauseReason: "user_pause" }, "key-refused", "Paused, 75%", "resume"],
  [
    { pauseReason: "credentials_expired" },
    "key-refused",
    "Needs you, 75%. OpenAI doesn’t accept the key.",
    "choose-model",
  ],
  [
    { pauseReason: "credentials_expired" },
    null,
    "Needs you, 75%. There is no key for OpenAI.",
    "choose-model",
  ],
  [
    { pauseReason: "wait_for_quota" },
    "service-unreachable",
    "Waiting, 75%. OpenAI could not be reached.",
    "resume",
  ],
  [
    { pauseReason: "wait_for_quota" },
    "quota-used-up",
    "Needs you, 75%. Your account with OpenAI is used up.",
    "choose-model",
  ],
  [
    { pauseReason: "wait_for_quota" },
    "texts-limited",
    "Waiting, 75%. Google takes only so many texts a minute and a day with this key. Kestrune goes on by itself.",
    "resume",
    { provider: "gemini", name: "gemini-embedding-001" },
  ],
] as const)("a job that is %o with the trouble %s: “%s”", (state, trouble, summary, remedy, model?) => {
  const told = describeJob({ ...JOB, ...state }, { model: model ?? OPENAI, trouble });
  expect([told.summary, told.remedy]).toEqual([summary, remedy]);
});
