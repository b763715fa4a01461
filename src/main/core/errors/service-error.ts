import { messageOf } from "../../libs/message-of.ts";

/** A service error as plain data, which other threads and logs can take. */
export interface ServiceErrorJson {
  readonly name: string;
  readonly code: string;
  readonly message: string;
  readonly isRetryable: boolean;
  /** ISO 8601. */
  readonly timestamp: string;
  readonly cause?: { readonly message: string };
  readonly [field: string]: unknown;
}

/** The failure of a call to an outside service. */
export abstract class ServiceError extends Error {
  abstract readonly code: string;
  abstract readonly isRetryable: boolean;
  readonly timestamp = new Date();

  constructor(message: string, cause?: unknown) {
    super(message, cause === undefined ? undefined : { cause });
    this.name = new.target.name;
    Error.captureStackTrace(this, new.target);
  }

  toJSON(): ServiceErrorJson {
    const { name, code, message, isRetryable, timestamp, cause } = this;
    return {
      name,
      code,
      message,
      isRetryable,
      timestamp: timestamp.toISOString(),
      ...(cause !== undefined && { cause: { message: messageOf(cause) } }),
    };
  }
}

export function isServiceError(value: unknown): value is ServiceError {
  return value instanceof ServiceError;
}
