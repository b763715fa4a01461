/*
 * Offers source discovery as actions for the registry: starting and cancelling scans, reading
 * their reports, and deciding on and importing what they found. Each action pairs an input and an
 * output schema with a thin call to the service, and holds no logic or state of its own. Who may
 * use them is set in one shared block that all of them spread, so a change there reaches every
 * action.
 */
import { z } from "zod";
import {
  AppliedSelectionSchema,
  DatastoreCandidateSchema,
  DiscoveryReportSchema,
  DiscoveryScanStateSchema,
} from "../../../../shared/source-discovery/discovery-report.ts";
import type { ActionDefinition } from "../action-registry/action-definition.ts";
import { defineAction } from "../action-registry/define-action.ts";
import {
  ApplySelectionSchema,
  OfFindingSchema,
  OfScanSchema,
  ScanReportRequestSchema,
  SetFindingIgnoredSchema,
  SetFindingTargetSchema,
  StartScanSchema,
} from "./source-discovery-requests.ts";
import type { SourceDiscoveryService } from "./source-discovery-service.ts";

/** The names of somebody's files say much: no agent gets them, or has any file imported, unless a person allows it. */
const FOR_THE_USER = {
  domain: "discovery",
  vaultScoped: false,
  surfaces: ["in-app", "internal"],
  agentExposable: false,
  hitl: { agent: "required", plugin: "required" },
  tier: ["free"],
  trustLevel: "sandboxed",
  tags: ["discovery", "import"],
} as const;
/**
 * Spread first in each action, so a field that an action sets itself would win over the shared
 * one.
 */
const READ = { ...FOR_THE_USER, sideEffectClass: "read" } as const;
/**
 * For whatever changes something, be it a scan, a finding or the vault. Cancelling a scan belongs
 * here too.
 */
const WRITE = { ...FOR_THE_USER, sideEffectClass: "write" } as const;

/**
 * Has no form for a failure: an action that can't do its work has to throw instead of returning
 * success as false.
 */
const DoneSchema = z.object({ success: z.literal(true) });
const DONE = { success: true } as const;

/**
 * Starting a scan is handed in apart from the service, and the service's type leaves it out, so
 * nothing here can start one past that function. The test makes use of this by passing one that
 * just returns a scan id.
 */
export function createSourceDiscoveryActions(
  service: Omit<SourceDiscoveryService, "startScan">,
  startScan: (request: z.infer<typeof StartScanSchema>) => ReturnType<SourceDiscoveryService["startScan"]>,
): ActionDefinition[] {
  return [
    defineAction({
      ...WRITE,
      id: "discovery.startScan",
      name: "Start Source Scan",
      description: "Look through folders of this computer for files that can be imported",
      inputSchema: StartScanSchema,
      outputSchema: z.object({ scanId: z.int() }),
      execute: startScan,
    }),
    defineAction({
      ...WRITE,
      id: "discovery.cancelScan",
      name: "Cancel Source Scan",
      description: "Stop a search for sources. What it has found stays",
      inputSchema: OfScanSchema,
      outputSchema: DoneSchema,
      execute: async (request) => {
        // Awaited, so that a rejection reaches the caller and success is reported only after the
        // service is through.
        await service.cancelScan(request);
        return DONE;
      },
    }),
    defineAction({
      ...READ,
      id: "discovery.getScanStatus",
      name: "Get Source Scan Status",
      description: "Tell how far a search for sources has come",
      inputSchema: OfScanSchema,
      outputSchema: DiscoveryScanStateSchema,
      // Called on the service instead of being passed as a bare method, which keeps its "this" and
      // looks the method up only when the action runs.
      execute: (request) => service.getScanStatus(request),
    }),
    defineAction({
      ...READ,
      id: "discovery.getScanReport",
      name: "Get Source Scan Report",
      description: "List what a search for sources has found, and what of it the vault holds already",
      inputSchema: ScanReportRequestSchema,
      outputSchema: DiscoveryReportSchema,
      // The report goes out as the service gives it, so a change to its shape has to be made in
      // the shared schema as well.
      execute: (request) => service.getScanReport(request),
    }),
    defineAction({
      ...WRITE,
      id: "discovery.applySelection",
      name: "Import Found Sources",
      description: "Import what was chosen of the sources that a search has found",
      inputSchema: ApplySelectionSchema,
      outputSchema: AppliedSelectionSchema,
      // Gives back what the service counts, not the plain success of the other writing actions.
      execute: (request) => service.applySelection(request),
    }),
    defineAction({
      ...READ,
      id: "discovery.listDatastoreCandidates",
      name: "List Datastore Candidates",
      description: "List the datastores that a found source could update",
      inputSchema: OfFindingSchema,
      outputSchema: z.object({ candidates: z.array(DatastoreCandidateSchema) }),
      // The service gives a bare list, while the output schema wants an object around it. With no
      // candidates the result is an empty list, not an error.
      execute: async (request) => ({ candidates: await service.listDatastoreCandidates(request) }),
    }),
    defineAction({
      ...WRITE,
      id: "discovery.setFindingTarget",
      name: "Set Found Source Target",
      description: "Decide which datastore a found source updates, or that it becomes a new one",
      inputSchema: SetFindingTargetSchema,
      outputSchema: DoneSchema,
      execute: async (request) => {
        // Whatever the service may return is dropped, as the output schema promises no more than
        // success.
        await service.setFindingTarget(request);
        return DONE;
      },
    }),
    defineAction({
      ...WRITE,
      id: "discovery.setFindingIgnored",
      name: "Ignore Found Source",
      description: "Leave a found source out of this and later searches, or take it in again",
      inputSchema: SetFindingIgnoredSchema,
      outputSchema: DoneSchema,
      execute: async (request) => {
        // One action for both directions: the request says whether the finding is to be ignored or
        // taken in again.
        await service.setFindingIgnored(request);
        return DONE;
      },
    }),
  ];
}
