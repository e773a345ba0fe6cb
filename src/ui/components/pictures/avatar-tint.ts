/** Soft grounds with letters that stand out on them, in both schemes. */
const tints = [
  { light: ['#DCEBFF', '#0B5CB8'], dark: ['#12304F', '#8CC2FF'] },
  { light: ['#E6E4FF', '#4B3FC4'], dark: ['#2A2758', '#B5AEFF'] },
  { light: ['#F7E1FA', '#96239F'], dark: ['#45204A', '#F0A5F6'] },
  { light: ['#FFE1E7', '#B6214B'], dark: ['#4C1F2C', '#FFA3B8'] },
  { light: ['#FFE7D3', '#A64B0B'], dark: ['#4A2B14', '#FFBD8A'] },
  { light: ['#FBEFC4', '#7A5A00'], dark: ['#423610', '#F2D370'] },
  { light: ['#DBF4E0', '#1C7536'], dark: ['#18401F', '#8BE0A0'] },
  { light: ['#D5F2F5', '#0B6B78'], dark: ['#113C42', '#84DCE8'] },
] as const;

/** The colours of somebody's initials. The same name has the same ones everywhere. */
export function avatarTint(name: string, scheme: string | null | undefined) {
  let sum = 0;
  for (const char of name.trim().toLowerCase()) sum = (sum * 41 + (char.codePointAt(0) ?? 0)) % 1_000_003;
  const { light, dark } = tints[sum % tints.length] ?? tints[0];
  const [backgroundColor, textColor] = scheme === 'dark' ? dark : light;
  return { backgroundColor, textColor };
}
