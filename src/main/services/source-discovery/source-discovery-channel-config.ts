import {
  FINDING_ADDED_EVENT,
  SOURCE_DISCOVERY_ENTITY,
  SourceDiscoveryEvents,
  SourceDiscoveryIpcChannel,
} from "../../../../shared/channels/source-discovery.ts";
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
      description: "Look for files that can be imported",
    })
    .withDirectResponseChannel(SourceDiscoveryIpcChannel.CANCEL_SCAN, { requestSchema: OfScanSchema })
    .withDirectResponseChannel(SourceDiscoveryIpcChannel.GET_LATEST_SCAN, { requestSchema: OfVaultSchema })
    .withDirectResponseChannel(SourceDiscoveryIpcChannel.GET_SCAN_STATUS, { requestSchema: OfScanSchema })
    .withDirectResponseChannel(SourceDiscoveryIpcChannel.GET_SCAN_REPORT, {
      requestSchema: ScanReportRequestSchema,
    })
    .withDirectResponseChannel(SourceDiscoveryIpcChannel.APPLY_SELECTION, {
      requestSchema: ApplySelectionSchema,
      description: "Import what was chosen of a scan's findings",
    })
    .withDirectResponseChannel(SourceDiscoveryIpcChannel.UPDATE_FINDING, { requestSchema: OfFindingSchema })
    .withDirectResponseChannel(SourceDiscoveryIpcChannel.LIST_DATASTORE_CANDIDATES, {
      requestSchema: OfFindingSchema,
    })
    .withDirectResponseChannel(SourceDiscoveryIpcChannel.SET_FINDING_TARGET, {
      requestSchema: SetFindingTargetSchema,
    })
    .withDirectResponseChannel(SourceDiscoveryIpcChannel.SET_FINDING_IGNORED, {
      requestSchema: SetFindingIgnoredSchema,
    });
});
