// Has the program stay and waits to be killed.
import { CodexAppServerClient } from "../client/codex-app-server-client.ts";
import { installCodex } from "./install-codex.ts";

const [folder = ""] = process.argv.slice(2);
const client = new CodexAppServerClient({ executablePath: installCodex(folder), env: {} });
// Set before the turn starts, so nothing is missed. It prints the two process ids for whoever
// started this application.
client.onNotification(({ params }) => console.log((params as { delta: string }).delta));
client.start();
await client.startTurn({ input: [{ text: JSON.stringify([["start a child and stay"]]) }] });
