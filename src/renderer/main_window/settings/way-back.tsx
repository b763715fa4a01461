import { ArrowLeft } from "lucide-react";
import { useRoute } from "../routing/route.ts";

const PLACES = [
  ["#/search", "Back to your search"],
  ["#/ask", "Back to the conversation"],
  ["#/browse", "Back to the entries"],
  ["#/activity", "Back to the questions"],
  ["#/settings/assistant", "Back to the assistant"],
  ["#/", "Back to where you were"],
] as const;

/** For who came here from a list that needed a setting. It stands beside the field to which they were led, if to one. */
export function WayBack({ field }: { readonly field?: string }) {
  const { back, field: wanted } = useRoute().params;
  const place = PLACES.find(([address]) => back?.startsWith(address));
  if (!place || wanted !== field) return null;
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
