/** Stands where the home screen will be. */
import { useAppStore } from "./stores/app.ts";

export function Welcome() {
  const name = useAppStore((state) => state.firstName || state.displayName);
  return <h1 className="p-6 text-title">Welcome, {name}</h1>;
}
