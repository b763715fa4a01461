import { z } from "zod";
import {
  FINDING_ADDED_EVENT,
  SOURCE_DISCOVERY_ENTITY,
  SourceDiscoveryEvents,
  SourceDiscoveryIpcChannel,
} from "../../../../shared/channels/source-discovery.ts";
import { FINDING_GROUPS } from "../../../../shared/source-discovery/discovery-report.ts";
import { buildChannelConfig } from "../../interfaces/SubSystem/channel-config/build-channel-config.ts";

/** SQLite's `json_each` and the report's pages bear many, but nobody chooses more. */
const MAX_SELECTED = 10_000;

const OfVaultSchema = z.object({ vaultId: z.string().min(1) });
const OfScanSchema = OfVaultSchema.extend({ scanId: z.int() });
const OfFindingSchema = OfVaultSchema.extend({ findingId: z.int() });

export const sourceDiscoveryChannelConfig = buildChannelConfig((channels) => {
  for (const event of Object.values(SourceDiscoveryEvents)) {
    channels.withEventChannel(event, { rendererChannel: event, makesStale: [SOURCE_DISCOVERY_ENTITY] });
  }
  return channels
    .withEventChannel(FINDING_ADDED_EVENT, { rendererChannel: FINDING_ADDED_EVENT })
    .withDirectResponseChannel(SourceDiscoveryIpcChannel.START_SCAN, {
      // Without folders, it is the user's own that is looked through.
      requestSchema: OfVaultSchema.extend({ roots: z.array(z.string().min(1)).min(1).optional() }),
      description: "Look for files that can be imported",
    })
    .withDirectResponseChannel(SourceDiscoveryIpcChannel.CANCEL_SCAN, { requestSchema: OfScanSchema })
    .withDirectResponseChannel(SourceDiscoveryIpcChannel.GET_LATEST_SCAN, { requestSchema: OfVaultSchema })
    .withDirectResponseChannel(SourceDiscoveryIpcChannel.GET_SCAN_STATUS, { requestSchema: OfScanSchema })
    .withDirectResponseChannel(SourceDiscoveryIpcChannel.GET_SCAN_REPORT, {
      requestSchema: OfScanSchema.extend({
        group: z.enum(FINDING_GROUPS).optional(),
        page: z.int().optional(),
        pageSize: z.int().optional(),
      }),
    })
    .withDirectResponseChannel(SourceDiscoveryIpcChannel.APPLY_SELECTION, {
      requestSchema: OfScanSchema.extend({
        selections: z.array(z.int()).max(MAX_SELECTED),
        onDriftImportNew: z.boolean().optional(),
      }),
      description: "Import what was chosen of a scan's findings",
    })
    .withDirectResponseChannel(SourceDiscoveryIpcChannel.LIST_DATASTORE_CANDIDATES, {
      requestSchema: OfFindingSchema,
    })
    .withDirectResponseChannel(SourceDiscoveryIpcChannel.SET_FINDING_TARGET, {
      requestSchema: OfFindingSchema.extend({
        target: z.union([
          z.object({ datastoreGuid: z.string().min(1) }),
          z.object({ importAsNew: z.boolean() }),
        ]),
      }),
    })
    .withDirectResponseChannel(SourceDiscoveryIpcChannel.SET_FINDING_IGNORED, {
      requestSchema: OfFindingSchema.extend({ ignored: z.boolean() }),
    });
});
