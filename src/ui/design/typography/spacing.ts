/**
 * Names the distances from 2 to 84 as plain numbers, with the value in the name. Each is a
 * constant of its own, so changing one moves no other. A different distance needs a new name, or
 * name and value would no longer agree.
 */
export const SPACING_2 = 2;
export const SPACING_4 = 4;
export const SPACING_6 = 6;
export const SPACING_8 = 8;
export const SPACING_10 = 10;
export const SPACING_12 = 12;
/** @public */
export const SPACING_14 = 14;
export const SPACING_16 = 16;
export const SPACING_18 = 18;
/** @public */
export const SPACING_20 = 20;
export const SPACING_24 = 24;
/** @public */
export const SPACING_26 = 26;
/** @public */
export const SPACING_30 = 30;
export const SPACING_32 = 32;
/** @public */
export const SPACING_34 = 34;
/** @public */
export const SPACING_36 = 36;
/** @public */
export const SPACING_40 = 40;
export const SPACING_44 = 44;
/** @public */
export const SPACING_46 = 46;
/** @public */
export const SPACING_48 = 48;
/** @public */
export const SPACING_52 = 52;
/** @public */
export const SPACING_54 = 54;
/** @public */
export const SPACING_56 = 56;
/** @public */
export const SPACING_64 = 64;
export const SPACING_72 = 72;
/** @public */
export const SPACING_84 = 84;
