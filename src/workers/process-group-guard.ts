import { signalProcessGroup } from "../main/services/local-models/managed-server/signal-process-group.ts";

// A process of its own, which outlives the application: its input ends with that, however that ends. Then it ends the
// program whose id it was given, and whatever that has started.
process.stdin.on("close", () => {
  signalProcessGroup(Number(process.argv[2]), "SIGKILL");
});
process.stdin.resume();
