import { getInitials } from '@/chat/people-names';
import { useTheme } from '@/ui/design';
import { Avatar } from './Avatar';
import { avatarTint } from './avatar-tint';

/** A person or a conversation as lists show them: the picture, or the initials on a ground of the name's own colour. */
export function NameAvatar({ name, picture, size }: { name: string; picture?: string | null; size: number }) {
  const { colorScheme } = useTheme();
  return <Avatar profilePicture={picture} initial={getInitials(name)} size={size} isBorderless {...avatarTint(name, colorScheme)} />;
}
