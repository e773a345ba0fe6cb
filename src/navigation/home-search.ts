import { create } from 'zustand';
import { onClearPersonalData } from '@/platform/basics/clearing-steps';

/** What is searched for in the home list. It outlives the list, which begins anew when the window becomes wide, and others may fill it. */
export const useHomeSearchText = create<{ text: string }>(() => ({ text: '' }));

onClearPersonalData('home search', () => useHomeSearchText.setState({ text: '' }));
