import { Screen } from "../primitives/screen.tsx";

export default function DashboardScreen() {
  return <Screen title="Home">{null}</Screen>;
}
