/** One of several choices of which exactly one holds. */
interface RadioProps {
  /** The same for all that belong together. */
  name: string;
  label: string;
  checked: boolean;
  onChoose: () => void;
}

export const Radio = ({ name, label, checked, onChoose }: RadioProps) => (
  <label className="flex items-center gap-2">
    <input
      type="radio"
      name={name}
      checked={checked}
      onChange={onChoose}
      className="size-4 shrink-0 appearance-none rounded-full border border-edge-strong bg-sheet checked:border-5 checked:border-accent hover:border-ink"
    />
    {label}
  </label>
);
