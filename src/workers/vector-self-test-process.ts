import { tryVectorDatabase } from "../main/services/support-bundle/self-test/try-vector-database.ts";

const trial = await tryVectorDatabase(process.argv[2]!);
// Something that hangs would keep the process alive.
process.send?.(trial, () => process.exit());
