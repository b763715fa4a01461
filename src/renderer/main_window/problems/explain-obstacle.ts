import { explainBriefly } from "./explain-problem.ts";

const TOO_LITTLE_ROOM = /Required: (.+), Available: (.+)$/;

/** Why a vault could not be brought to this version, from what its upgrade has said. */
export function explainObstacle(message: string): string {
  const [, required, available] = TOO_LITTLE_ROOM.exec(message) ?? [];
  if (required) {
    return `For a while, this takes ${required} of free space, and the drive has ${available}. Make room on it, then try again.`;
  }
  const explanation = explainBriefly(new Error(message));
  return explanation === message ? `The database says: ${message}.` : explanation;
}
