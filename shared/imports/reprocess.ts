import { z } from "zod";

/** A request to import a datastore again from what is known of its source. The answer is an `ImportAcknowledgment`. */
export const ReprocessRequestSchema = z.object({ datastoreId: z.string().min(1) });
export type ReprocessRequest = z.infer<typeof ReprocessRequestSchema>;

/** The error code of the answer when another import works on the datastore. */
export const REPROCESS_IN_FLIGHT = "REPROCESS_IN_FLIGHT";
