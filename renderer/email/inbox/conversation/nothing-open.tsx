import { Mail } from "lucide-react";
import { EmptyState } from "../../../records/page-states.tsx";

export const NothingOpen = () => (
  <div className="flex flex-1 items-center justify-center">
    <EmptyState
      variant="plain"
      icon={Mail}
      title="Select a conversation."
      hint="Pick a thread on the left to read it. Replies you send from here go out from your own address and are saved against the contact."
    />
  </div>
);
