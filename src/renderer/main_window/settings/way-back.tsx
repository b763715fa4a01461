import { ArrowLeft } from "lucide-react";
import { useRoute } from "../routing/route.ts";

const PLACES = [
  ["#/search", "Back to your search"],
  ["#/ask", "Back to the conversation"],
  ["#/browse", "Back to the entries"],
  ["#/activity", "Back to the questions"],
  ["#/settings/assistant", "Back to the assistant"],
] as const;

/** For who came here from a list that needed a setting. */
export function WayBack() {
  const { back } = useRoute().params;
  const place = PLACES.find(([address]) => back?.startsWith(address));
  if (!place) return null;
  return (
    <a
      href={back}
      className="-mt-2 inline-flex items-center gap-1.5 self-start rounded text-text-link underline-offset-2 hover:underline"
    >
      <ArrowLeft aria-hidden className="size-4 shrink-0" />
      {place[1]}
    </a>
  );
}
