import { enableCompileCache } from "node:module";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setFlagsFromString } from "node:v8";

process.env.NODE_ENV ||= "production";
// Threads share compiled WebAssembly, and letting go of parts of it can end the whole process.
setFlagsFromString("--no-wasm-code-gc");
// Worker threads use the cache only when this names it.
process.env.NODE_COMPILE_CACHE ||= join(tmpdir(), "node-compile-cache");
enableCompileCache();

const { startApplication } = await import("./startup/start-application.ts");
await startApplication();
