import { expect, it } from "vitest";
import { HttpError } from "../../../core/errors/http-error.ts";
import { NetworkError } from "../../../core/errors/network-error.ts";
import { TimeoutError } from "../../../core/errors/timeout-error.ts";
import { judgeAnswer } from "./judge-answer.ts";

const fail = (status: number) => new HttpError(status, "");

it.each([
  ["refuses-token", [fail(401), fail(403), { status: 200, body: { result: false } }]],
  ["passes", [fail(429), fail(502), fail(503), fail(504), new NetworkError("reset"), new TimeoutError(1)]],
  ["out-of-order", [fail(500), fail(520)]],
  ["unexpected", [fail(404), new Error("A fault of ours")]],
  [
    "good",
    [
      { status: 204, body: undefined },
      { status: 200, body: { result: true } },
    ],
  ],
] as const)("takes for %s only what is", (verdict, outcomes) => {
  expect(outcomes.map(judgeAnswer)).toEqual(outcomes.map(() => verdict));
});
