import { cloneWithOverrides } from "./clone-with-overrides.ts";
import {
  buildFailureMetadata,
  type FailureContext,
  isNoOutputGeneratedError,
  NO_OUTPUT_PRESENTATION,
} from "./no-output-failure.ts";

/** Adds to a chat's error what the user and the retries need to know. The very same error where nothing is missing. */
export function decorateAgentError<Thrown>(thrown: Thrown, context: FailureContext): Thrown {
  if (typeof thrown !== "object" || thrown === null) return thrown;
  const overrides = {
    ...(context.providerId && !("providerId" in thrown) && { providerId: context.providerId }),
    ...(isNoOutputGeneratedError(thrown) && {
      ...NO_OUTPUT_PRESENTATION,
      metadata: buildFailureMetadata("metadata" in thrown ? thrown.metadata : undefined, context),
    }),
  };
  return Object.keys(overrides).length === 0 ? thrown : cloneWithOverrides(thrown, overrides);
}
