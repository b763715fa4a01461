import { describe, expect, it } from "vitest";
import { aggregateErrors, createResultMapper, type Failure, firstSuccess, tryCatchResult } from "./result.ts";

const failure = (error: Error): Failure => ({ success: false, data: null, error });

describe("result helpers", () => {
  it("answers a failure with its most important handler", () => {
    const toResponse = createResultMapper("Sorry", [
      { errorType: Error, handler: () => ({ message: "general" }) },
      { errorType: TypeError, priority: 1, handler: () => ({ message: "typed" }) },
    ]);
    expect(toResponse(failure(new TypeError()))).toEqual({ data: null, status: "error", message: "typed" });
    expect(toResponse({ success: false, data: null, error: "odd" })).toEqual({
      data: null,
      status: "error",
      message: "Sorry",
      code: "UNKNOWN_ERROR",
    });
    expect(toResponse({ success: true, data: 1 })).toEqual({
      data: 1,
      status: "success",
      message: "Success",
    });
  });

  it("finds the first success, else the last failure", () => {
    const one = failure(new Error("1"));
    const two = failure(new Error("2"));
    expect(firstSuccess([one, { success: true, data: 3 }, two])).toEqual({ success: true, data: 3 });
    expect(firstSuccess([one, two])).toEqual(two);
    expect(firstSuccess([one, two], ([first]) => first as Error)).toEqual(one);
    expect(() => firstSuccess([])).toThrow("No results provided or invalid Result objects detected");
  });

  it("groups errors by type", () => {
    const errors = [new TypeError("a"), new Error("b"), new TypeError("c")];
    const ErrorWithDetails = class extends Error {
      readonly details: unknown;
      constructor(message: string, details: unknown) {
        super(message);
        this.details = details;
      }
    };
    expect(aggregateErrors(errors, ErrorWithDetails).details).toMatchObject({
      errorCount: 3,
      errorGroups: [
        { type: "TypeError", count: 2, messages: ["a", "c"] },
        { type: "Error", count: 1, messages: ["b"] },
      ],
    });
  });

  it("turns whatever an operation throws into a failure", async () => {
    const thrown = await tryCatchResult(() => Promise.reject("text"));
    expect(thrown).toEqual(failure(new Error("text")));
    const mapped = await tryCatchResult(
      () => Promise.reject(new Error("x")),
      (error) => `mapped ${error.message}`,
    );
    expect(mapped).toMatchObject({ success: false, error: "mapped x" });
  });
});
