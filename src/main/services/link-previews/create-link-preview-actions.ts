/*
 * Defines the one action by which callers of the action registry can have a link preview made. The
 * registry's schemas describe input and output, and the work itself is left to the subsystem's
 * handleGenerate. The entry also states the terms of a call, such as a time limit of 15 seconds
 * and the approval required for agents and plugins.
 */
import {
  GeneratedLinkPreviewSchema,
  type GenerateLinkPreviewRequest,
  GenerateLinkPreviewRequestSchema,
} from "../../../../shared/link-previews/link-preview-requests.ts";
import type { ActionDefinition } from "../action-registry/action-definition.ts";
import { defineAction } from "../action-registry/define-action.ts";
import type { LinkPreviewSubsystem } from "./link-preview-subsystem.ts";

/**
 * Needs no more than handleGenerate, so a small stand-alone object will do for the subsystem.
 */
export function createLinkPreviewActions(
  previews: Pick<LinkPreviewSubsystem, "handleGenerate">,
): ActionDefinition[] {
  return [
    defineAction({
      id: "link.preview.generate",
      name: "Generate Link Preview",
      description: "Generate or refresh normalized link preview metadata for a URL in the active vault",
      forPeople: {
        name: "Look up a web page",
        purpose: "Fetch the title, description and picture of a page on the internet",
      },
      domain: "link",
      inputSchema: GenerateLinkPreviewRequestSchema,
      outputSchema: GeneratedLinkPreviewSchema,
      execute: (request: GenerateLinkPreviewRequest, invocation) =>
        previews.handleGenerate(request, invocation),
      hitl: { agent: "required", plugin: "required" },
      vaultScoped: true,
      idempotent: true,
      longRunning: true,
      tags: ["link-preview", "network", "derived-artifact"],
      surfaces: ["in-app", "internal"],
      tier: ["free"],
      sideEffectClass: "write",
      timeoutMs: 15_000,
      concurrencyPolicy: "parallel",
    }),
  ];
}
