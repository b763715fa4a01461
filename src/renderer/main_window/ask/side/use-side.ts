import { useState } from "react";
import { remembered } from "../../bridge/remembered.ts";
import { useStore } from "../../bridge/store.ts";
import { useMediaQuery } from "../../primitives/use-media-query.ts";

const ROOM_FOR_IT = "(min-width: 80rem)";

const isShownBeside = remembered("ask-side", false);

/** Whether one sees what stands beside a conversation. Only where it covers nothing, it is there again later. */
export function useSide() {
  const isSheet = !useMediaQuery(ROOM_FOR_IT);
  const [isSheetOpen, setSheetOpen] = useState(false);
  const isBeside = useStore(isShownBeside);
  return {
    isSheet,
    isOpen: isSheet ? isSheetOpen : isBeside,
    setOpen: isSheet ? setSheetOpen : isShownBeside.set,
  };
}
