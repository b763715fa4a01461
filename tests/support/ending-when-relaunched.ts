import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";

// Starts the application. When that starts itself again, this only notes it: no test would end that one.
const note = join(process.env.KESTRUNE_E2E_USER_DATA_DIR!, "starts");
// A process can begin anew with other settings.
const isFirst = !existsSync(note) || readFileSync(note, "utf8") === String(process.pid);
writeFileSync(note, isFirst ? String(process.pid) : "again");
if (isFirst) await import("../../src/main/main.ts");
