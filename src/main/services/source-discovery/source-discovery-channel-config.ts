import { z } from "zod";
import {
  FINDING_ADDED_EVENT,
  SOURCE_DISCOVERY_ENTITY,
  SourceDiscoveryEvents,
  SourceDiscoveryIpcChannel,
} from "../../../../shared/channels/source-discovery.ts";
import type {
  AppliedSelection,
  DatastoreCandidate,
  DiscoveryReport,
  DiscoveryScanState,
} from "../../../../shared/source-discovery/discovery-report.ts";
import { buildChannelConfig } from "../../interfaces/SubSystem/channel-config/build-channel-config.ts";
import {
  ApplySelectionSchema,
  OfFindingSchema,
  OfScanSchema,
  OfVaultSchema,
  ScanReportRequestSchema,
  SetFindingIgnoredSchema,
  SetFindingTargetSchema,
  StartScanSchema,
} from "./source-discovery-requests.ts";

export const sourceDiscoveryChannelConfig = buildChannelConfig((channels) => {
  for (const event of Object.values(SourceDiscoveryEvents)) {
    channels.withEventChannel(event, { rendererChannel: event, makesStale: [SOURCE_DISCOVERY_ENTITY] });
  }
  return channels
    .withEventChannel(FINDING_ADDED_EVENT, { rendererChannel: FINDING_ADDED_EVENT })
    .withDirectResponseChannel(SourceDiscoveryIpcChannel.START_SCAN, {
      requestSchema: StartScanSchema,
      responseSchema: z.object({ scanId: z.int() }),
      description: "Look for files that can be imported",
    })
    .withDirectResponseChannel(SourceDiscoveryIpcChannel.CANCEL_SCAN, {
      requestSchema: OfScanSchema,
      responseSchema: z.void(),
    })
    .withDirectResponseChannel(SourceDiscoveryIpcChannel.GET_LATEST_SCAN, {
      requestSchema: OfVaultSchema,
      responseSchema: z.object({ scanId: z.int() }).nullable(),
    })
    .withDirectResponseChannel(SourceDiscoveryIpcChannel.GET_SCAN_STATUS, {
      requestSchema: OfScanSchema,
      responseSchema: z.custom<DiscoveryScanState>(),
    })
    .withDirectResponseChannel(SourceDiscoveryIpcChannel.GET_SCAN_REPORT, {
      requestSchema: ScanReportRequestSchema,
      responseSchema: z.custom<DiscoveryReport>(),
    })
    .withDirectResponseChannel(SourceDiscoveryIpcChannel.APPLY_SELECTION, {
      requestSchema: ApplySelectionSchema,
      responseSchema: z.custom<AppliedSelection>(),
      description: "Import what was chosen of a scan's findings",
    })
    .withDirectResponseChannel(SourceDiscoveryIpcChannel.UPDATE_FINDING, {
      requestSchema: OfFindingSchema,
      responseSchema: z.object({ importId: z.string() }),
    })
    .withDirectResponseChannel(SourceDiscoveryIpcChannel.LIST_DATASTORE_CANDIDATES, {
      requestSchema: OfFindingSchema,
      responseSchema: z.custom<DatastoreCandidate[]>(),
    })
    .withDirectResponseChannel(SourceDiscoveryIpcChannel.SET_FINDING_TARGET, {
      requestSchema: SetFindingTargetSchema,
      responseSchema: z.void(),
    })
    .withDirectResponseChannel(SourceDiscoveryIpcChannel.SET_FINDING_IGNORED, {
      requestSchema: SetFindingIgnoredSchema,
      responseSchema: z.void(),
    });
});
