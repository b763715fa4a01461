import { enableCompileCache } from "node:module";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setEngineFlags } from "./startup/set-engine-flags.ts";

process.env.NODE_ENV ||= "production";
setEngineFlags();
// Worker threads use the cache only when this names it.
process.env.NODE_COMPILE_CACHE ||= join(tmpdir(), "node-compile-cache");
enableCompileCache();

const { startApplication } = await import("./startup/start-application.ts");
await startApplication();
