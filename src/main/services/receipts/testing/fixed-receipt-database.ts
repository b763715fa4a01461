import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import type { ReceiptDatabase } from "../receipt-writer.ts";

/** Stays with this one connection. */
export const fixedReceiptDatabase = (connection: QueryConnection): ReceiptDatabase => ({
  connect: () => connection,
  needsReplacement: () => false,
  replaceInUse: async () => connection,
});
