/*
 * Puts each phase of an update into a short sentence; the version is left out of the downloading
 * text as long as it isn't known.
 */
import type { UpdateStatus } from "../../../../shared/channels/system.ts";
import { explainBriefly } from "../problems/explain-problem.ts";

/** The state of the update in a few words. */
export function describeUpdate(status: UpdateStatus): string {
  switch (status.phase) {
    case "idle":
      return "No newer version is known";
    case "checking":
      return "Looking for updates";
    case "downloading":
      return status.version ? `Downloading version ${status.version}` : "Downloading an update";
    case "ready":
      return `Version ${status.version} is ready`;
    // The status carries only a message, so it is wrapped in an Error for explainBriefly, which
    // takes errors.
    case "error":
      return `The update failed. ${explainBriefly(new Error(status.message))}`;
  }
}
