import { z } from "zod";

const text = z.string().min(1);

/** A group of hits is opened or closed. */
export const ClusterExpandPayloadSchema = z.object({
  vaultId: text,
  anchorSourceUid: text,
  isExpanded: z.boolean(),
});

/** The hits are shown by document, or each for itself. */
export const ClusterAffordanceTogglePayloadSchema = z.object({
  vaultId: text,
  grouping: z.enum(["documents", "blocks"]),
});

/** A hit within a group is opened. */
export const ClusterDescendantClickPayloadSchema = z.object({
  vaultId: text,
  anchorSourceUid: text,
  descendantSourceUid: text,
});
