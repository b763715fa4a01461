// Starts the server and waits to be killed.
import { ManagedLlamaServerRuntime } from "../managed-llama-server-runtime.ts";
import { describeLaunch } from "./describe-launch.ts";

const [folder = "", childFile = ""] = process.argv.slice(2);
const runtime = new ManagedLlamaServerRuntime();
const result = await runtime.start(describeLaunch(folder, { backendArgs: ["--start-child", childFile] }));
console.log(`started ${result.diagnostics.process?.pid}`);
setInterval(() => {}, 1000);
