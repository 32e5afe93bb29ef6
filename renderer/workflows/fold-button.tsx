import { ChevronDown, ChevronUp } from "lucide-react";
import { IconButton } from "../ui/button.tsx";

interface FoldButtonProps {
  isOpen: boolean;
  onToggle: () => void;
}

export const FoldButton = ({ isOpen, onToggle }: FoldButtonProps) => (
  <IconButton
    icon={isOpen ? ChevronUp : ChevronDown}
    label={isOpen ? "Collapse" : "Expand"}
    aria-expanded={isOpen}
    size={28}
    onClick={onToggle}
  />
);
