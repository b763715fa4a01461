/*
 * Describes any thrown value as a record of strings. serializeError tries the error-like path
 * first. When the value does not qualify, or reading it throws, the general rendering takes over,
 * so a failing getter costs details but not the record.
 */
import { inspectValue } from "./inspect-value.ts";

export interface SerializedError {
  readonly message: string;
  readonly type: string;
  /** Given for errors and values that look like one. */
  readonly name?: string;
  readonly stack?: string;
  readonly code?: string;
  readonly inspect?: string;
}

interface ErrorLike {
  readonly message: unknown;
  readonly name?: unknown;
  readonly stack?: unknown;
  readonly code?: unknown;
}

/**
 * Bounds each string within a rendering. The message and stack of a readable error pass uncut.
 */
const MAX_RENDERED_STRING_CHARS = 2 * 1024;

/** Turns whatever was thrown into a small plain record. */
export function serializeError(value: unknown): SerializedError {
  try {
    if (isErrorLike(value)) return serializeErrorLike(value);
  } catch {
    // One of its getters fails. The rendering calls none.
  }
  return serializeOther(value);
}

/**
 * A message alone is not enough: { message: "x" } counts as an ordinary object until a name or
 * stack that is text stands beside it. This reads getters, which may throw, so callers need a
 * catch.
 */
export function isErrorLike(value: unknown): value is ErrorLike {
  if (value instanceof Error) return true;
  if (typeof value !== "object" || value === null) return false;
  const { message, name, stack } = value as Partial<ErrorLike>;
  return typeof message === "string" && (typeof name === "string" || typeof stack === "string");
}

function serializeErrorLike(error: ErrorLike): SerializedError {
  const { message, name, stack, code } = error;
  // The constructor wins over the name: { message: "x", name: "Y" } has the type "Object". The
  // name serves for objects without a prototype.
  const type = constructorName(error) || (typeof name === "string" && name) || "Error";
  return {
    message: (typeof message === "string" && message) || type,
    name: typeof name === "string" ? name : type,
    type,
    ...(typeof stack === "string" && stack && { stack }),
    ...((typeof code === "string" || typeof code === "number") && { code: String(code) }),
    ...(!(error instanceof Error) && { inspect: render(error) }),
  };
}

function serializeOther(value: unknown): SerializedError {
  // null lands here too, as its typeof is "object". A bigint does not: 12n gives "12" below.
  if (typeof value === "object" || typeof value === "function" || typeof value === "symbol") {
    const text = render(value);
    return { message: text, type: typeNameOf(value), inspect: text };
  }
  return { message: String(value), type: typeof value };
}

function typeNameOf(value: unknown): string {
  if (value === null) return "null";
  return (typeof value === "object" && constructorName(value)) || typeof value;
}

export function constructorName(value: object): string | undefined {
  const name: unknown = value.constructor?.name;
  return typeof name === "string" && name ? name : undefined;
}

function render(value: unknown): string {
  return inspectValue(value, MAX_RENDERED_STRING_CHARS);
}
