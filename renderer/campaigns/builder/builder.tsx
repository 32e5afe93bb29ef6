import type { Letter } from "../../../domain/letter/letter.ts";

export interface EmailBuilderProps {
  letter: Letter;
  /**
   * Takes the change, not the letter: a picture may arrive after the builder is gone, and belongs into the letter as it is
   * by then. The function of a `useState` does.
   */
  onChange: (edit: (letter: Letter) => Letter) => void;
  editable: boolean;
}

export const EmailBuilder = ({ letter }: EmailBuilderProps) => <p>{letter.subject}</p>;
