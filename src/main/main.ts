import { homedir } from "node:os";
import { join } from "node:path";
import { findSettingsFolder } from "./startup/find-settings-folder.ts";
import { keepCompiledCode } from "./startup/keep-compiled-code.ts";
import { limitMemoryArenas } from "./startup/limit-memory-arenas.ts";
import { setEngineFlags } from "./startup/set-engine-flags.ts";

limitMemoryArenas();
process.env.NODE_ENV ||= "production";
setEngineFlags();
const appData = findSettingsFolder({ platform: process.platform, environment: process.env, home: homedir() });
keepCompiledCode(join(appData, "Kestrune", "compiled"));

const { startApplication } = await import("./startup/start-application.ts");
await startApplication(appData);
