import { takeOverWrittenRecords } from "../main/services/vault/rehydration/take-over-written-records.ts";

export default takeOverWrittenRecords;
