import { Screen } from "../primitives/screen.tsx";

export default function ActivityScreen() {
  return <Screen title="Activity">{null}</Screen>;
}
