/*
 * Lays out the shared components as five gallery topics, each a component that returns Samples
 * with a piece in several states. Fields and Rows hold state, so that some of their inputs,
 * choices and switches respond when used; most other handlers do nothing. Where several pieces get
 * the same state, acting on one changes the others with it. Fixed props bring out the states that
 * use alone wouldn't reach, such as busy, invalid or disabled.
 */
import { useState } from 'react';
import { View } from 'react-native';
import { ActionButton } from '@/ui/components/buttons/ActionButton';
import { ListSearch } from '@/ui/components/fields/ListSearch';
import { MivraTextInput } from '@/ui/components/fields/MivraTextInput';
import { SearchBox } from '@/ui/components/fields/SearchBox';
import { HeaderCenterTitle } from '@/ui/components/headers/HeaderCenterTitle';
import { HeaderComponent } from '@/ui/components/headers/HeaderComponent';
import { MivraHeader } from '@/ui/components/headers/MivraHeader';
import { MivraTitle } from '@/ui/components/headers/MivraTitle';
import { AppIconComponent } from '@/ui/components/icons/AppIconComponent';
import { IconButton } from '@/ui/components/icons/IconButton';
import { icons } from '@/ui/components/icons/icons';
import { MessageStatusIcon } from '@/ui/components/icons/MessageStatusIcon';
import { Avatar } from '@/ui/components/pictures/Avatar';
import { NameAvatar } from '@/ui/components/pictures/NameAvatar';
import { ProgressiveImage } from '@/ui/components/pictures/ProgressiveImage';
import { BorderedListCard } from '@/ui/components/rows/BorderedListCard';
import { CircleCard } from '@/ui/components/rows/CircleCard';
import { ConversationBaseButton } from '@/ui/components/rows/ConversationBaseButton';
import { RowDisc } from '@/ui/components/rows/RowDisc';
import { RowSwitch } from '@/ui/components/rows/RowSwitch';
import { SelectableListItem } from '@/ui/components/rows/SelectableListItem';
import { Toggle } from '@/ui/components/rows/Toggle';
import { RTEParser } from '@/ui/components/texts/RTEParser';
import { AppLoader } from '@/ui/components/waiting/AppLoader';
import { Blank } from '@/ui/components/waiting/Blank';
import { LoaderAnimation } from '@/ui/components/waiting/LoaderAnimation';
import { Waiting as Wait } from '@/ui/components/waiting/Waiting';
import { Header, QueltText, useTheme } from '@/ui/design';
import { picture, Sample } from './Sample';

/**
 * Given to titles, a row label and a parsed text to show what each does when its text outgrows the
 * place. In Rows it is a React key as well, so that list can hold it just once.
 */
const LONG = 'A title that is much longer than any screen is wide, with a second half that nobody will ever read';
/**
 * For pieces whose result isn't shown. An input that gets this along with a fixed `value`, such as
 * the code 123456, is handed the same value again whatever is typed.
 */
const nothing = () => {};
/**
 * Without `as const` the words would widen to string and no longer fit a View's style.
 */
const row = { flexDirection: 'row', flexWrap: 'wrap', alignItems: 'center', gap: 16 } as const;

/**
 * The first two headers are composed of parts that hang on the component, such as
 * `HeaderComponent.Left`; the Mivra ones take everything as props. `bare` gives a sample's content
 * margins of -16, which cancel the gallery's padding of 16. Where there is room, a sample 358 wide
 * thus gives its header 358 + 32 = 390.
 */
const Headers = () => (
  <>
    <Sample name="HeaderComponent" bare>
      <HeaderComponent elevated>
        <HeaderComponent.Left>
          <HeaderComponent.BackButton onPress={nothing} />
        </HeaderComponent.Left>
        <HeaderComponent.Center>
          <View style={{ alignItems: 'center' }}>
            <HeaderComponent.Title>New group</HeaderComponent.Title>
            <HeaderComponent.Subtitle>3 of 256</HeaderComponent.Subtitle>
          </View>
        </HeaderComponent.Center>
        <HeaderComponent.Right>
          <HeaderComponent.IconButton icon={icons.search} onPress={nothing} />
        </HeaderComponent.Right>
      </HeaderComponent>
    </Sample>
    <Sample name="HeaderCenterTitle" bare>
      <Header>
        <Header.Row>
          <Header.Left backIcon />
          <HeaderCenterTitle title={LONG} />
          <Header.Right />
        </Header.Row>
      </Header>
    </Sample>
    <Sample name="MivraTitle">
      <MivraTitle
        title="Storage and Data"
        info="2.4 GB"
        leftContent={<AppIconComponent name={icons.leftArrow} />}
        rightContent={<AppIconComponent name={icons.menu} />}
      />
      <MivraTitle title={LONG} isMedia />
    </Sample>
    <Sample name="MivraHeader" bare>
      <MivraHeader title="Thread" iconsList={[{ name: icons.search }, { name: icons.call }]} />
      <MivraHeader headerLogo showMenu showCrossButton title={LONG} handleTitleClick={nothing} />
      <MivraHeader isCommunityTab communityLogo />
    </Sample>
  </>
);

/**
 * Email and password can be edited. The other four inputs hold fixed values, each for one state:
 * invalid after a submit, with an arrow, loading, and disabled with an icon of its own. The
 * validity of the phone field is passed in and not worked out here, so it stays invalid.
 */
function Fields() {
  // Starts empty while the password starts filled, so both looks of the same input are in view at
  // once.
  const [email, setEmail] = useState('');
  const [password, setPassword] = useState('secret');
  // Shared by the first SearchBox and ListSearch: `sun` typed in one is handed to the other, and
  // closing the SearchBox empties both. The second SearchBox gets no text at all and keeps out of
  // this.
  const [query, setQuery] = useState('sunflower');
  return (
    <>
      <Sample name="MivraTextInput">
        <MivraTextInput label="Email" placeholder="Email" value={email} onChange={setEmail} Body_1_sm />
        <MivraTextInput label="Password" placeholder="Password" value={password} onChange={setPassword} password Body_1_sm />
        <MivraTextInput label="Phone" value="" onChange={nothing} countryCode isValid={false} isSubmitCalled Body_1_sm />
        <MivraTextInput label="Code" value="123456" onChange={nothing} showArrow Body_1_sm />
        <MivraTextInput label="Busy" value="ada" onChange={nothing} showLoader Body_1_sm />
        <MivraTextInput label="Fixed" value="ada@example.org" onChange={nothing} disable CustomEditIcon={icons.editModal} Body_1_sm />
      </Sample>
      <Sample name="SearchBox">
        <SearchBox searchText={query} onChangeText={setQuery} onClose={() => setQuery('')} placeholder="Search" />
        <SearchBox onChangeText={nothing} placeholder="Search messages..." />
      </Sample>
      <Sample name="ListSearch">
        <ListSearch placeholder="Search" text={query} onChange={setQuery} />
      </Sample>
    </>
  );
}

/**
 * Avatar appears with a picture, with initials, with an emoji, with a picture name beside
 * initials, and with no props, which shows its defaults. Names and statuses are React keys in
 * their lists and have to be distinct. In the parsed text a mention is written `@[name](id)`. The
 * first one has its space inside the brackets, `@[Ada ](u1)and`, so none follows the closing
 * parenthesis. The second text is held to one line.
 */
function People() {
  const { colors } = useTheme();
  return (
    <>
      <Sample name="Avatar">
        <View style={row}>
          <Avatar source={{ uri: picture }} size={72} />
          <Avatar initial="AB" backgroundColor={colors.fill_tertiary} />
          <Avatar initial="🌻" size={32} isBorderless backgroundColor={colors.fill_tertiary} />
          <Avatar profilePicture="missing.png" initial="LK" />
          <Avatar />
        </View>
      </Sample>
      <Sample name="NameAvatar">
        <View style={row}>
          {['Ada Byron', 'Grace', 'Charles Babbage', 'Katherine Johnson'].map((name) => (
            <NameAvatar key={name} name={name} size={48} />
          ))}
        </View>
      </Sample>
      <Sample name="ProgressiveImage">
        <ProgressiveImage source={{ uri: picture }} resizeMode="cover" style={{ height: 80, borderRadius: 12 }} />
      </Sample>
      <Sample name="IconButton">
        <View style={row}>
          <IconButton aria-label="Search" style={{ width: 44, height: 44, backgroundColor: colors.fill_tertiary }}>
            <AppIconComponent name={icons.search} />
          </IconButton>
          <IconButton aria-label="Call" disabled style={{ width: 44, height: 44, opacity: 0.5 }}>
            <AppIconComponent name={icons.call} />
          </IconButton>
        </View>
      </Sample>
      <Sample name="MessageStatusIcon">
        <View style={row}>
          {['sending', 'sent', 'delivered', 'read', 'failed'].map((status) => (
            <MessageStatusIcon key={status} status={status} />
          ))}
        </View>
      </Sample>
      <Sample name="RTEParser">
        <RTEParser text="Ask @[Ada ](u1)and @[Charles Babbage](u2), they were there." />
        <RTEParser text={`@[Ada ](u1)${LONG}`} numberOfLines={1} SubheadRegular textColor={colors.figure_secondary} />
      </Sample>
    </>
  );
}

/**
 * The rows of the first card get the indexes 0, 1 and -1. `showSeparator` is the same for all
 * three, so -1 is what marks the last row. With another label added, the test `at === 2` has to
 * move along.
 */
function Rows() {
  const { colors } = useTheme();
  // Holds a name and not a position, so it has to begin as one of `names`, spelled alike, for a
  // choice to start out selected. The last item of that card is an action: it gets neither the
  // selected value nor `onSelect`, and so leaves the choice alone.
  const [presence, setPresence] = useState('Idle');
  // One value behind three switches, the second Toggle showing its opposite. They begin as on, on,
  // off; pressing that Toggle makes them off, off, on. Both positions are therefore in view
  // whichever is pressed.
  const [isOn, setOn] = useState(true);
  const names = ['Available', 'Idle', 'Do not disturb', 'Invisible'];
  // Matched to `names` by position: `Idle` is at index 1 and gets `icons.idle`. Add or move an
  // entry in both lists together; a name without a partner gets undefined for its icon.
  const presenceIcons = [icons.available, icons.idle, icons.donot_disturb, icons.invisible];
  // One element used in all three rows. An element only describes what to draw, so each row still
  // gets a chevron of its own.
  const chevron = <AppIconComponent name={icons.rightArrow} size={18} color={colors.figure_secondary} />;
  // In the ActionButton sample each look is key, look and title at once, and `as const` keeps the
  // words literal for the `look` prop. Busy and disabled name no look and so appear in the default
  // one.
  return (
    <>
      <Sample name="CircleCard with rows">
        <CircleCard type="settings">
          {['Mute', LONG, 'Block'].map((label, at) => (
            <ConversationBaseButton
              key={label}
              index={at === 2 ? -1 : at}
              showSeparator
              onPress={nothing}
              leftContent={<AppIconComponent name={icons.mute} />}
              value={<QueltText BodyRegular>Off</QueltText>}
              rightContent={chevron}
              style={{ paddingHorizontal: 16 }}
            >
              <QueltText BodyRegular numberOfLines={1}>
                {label}
              </QueltText>
            </ConversationBaseButton>
          ))}
        </CircleCard>
      </Sample>
      <Sample name="BorderedListCard with choices">
        <BorderedListCard>
          {names.map((name, at) => (
            <SelectableListItem key={name} item={{ name, icon: presenceIcons[at] }} selectedValue={presence} onSelect={setPresence} />
          ))}
          <SelectableListItem
            item={{ name: 'Set custom message', icon: icons.custom, isAction: true, actionIcon: icons.editModal }}
            onNavigate={nothing}
          />
        </BorderedListCard>
      </Sample>
      <Sample name="ActionButton">
        <View style={{ gap: 12 }}>
          {(['main', 'ink', 'second', 'outlined', 'plain', 'stop'] as const).map((look) => (
            <ActionButton key={look} look={look} title={look} onPress={nothing} />
          ))}
          <ActionButton title="busy" busy onPress={nothing} />
          <ActionButton title="disabled" disabled onPress={nothing} />
        </View>
      </Sample>
      <Sample name="RowDisc">
        <View style={row}>
          <RowDisc glyph="person-2-fill" />
          <RowDisc glyph="timer" color="#AF52DE" />
          <RowDisc glyph="photo-fill" color="#FF9500" size={28} />
        </View>
      </Sample>
      <Sample name="RowSwitch">
        <RowSwitch aria-label="On" isOn={isOn} onChange={setOn} />
      </Sample>
      <Sample name="Toggle">
        <View style={row}>
          <Toggle aria-label="On" value={isOn} onValueChange={setOn} />
          <Toggle aria-label="Off" value={!isOn} onValueChange={() => setOn(!isOn)} />
        </View>
      </Sample>
    </>
  );
}

/**
 * The imported component is renamed `Wait` because this topic needs the name for its chip. The
 * full AppLoader and LoaderAnimation get boxes 96 high: a sample is only as tall as its content,
 * so a piece that fills its parent would find no height there. The compact loader is shown without
 * a box.
 */
const Waiting = () => (
  <>
    <Sample name="Blank">
      <Blank glyph="bubble-left-and-bubble-right" title="No chats yet" text="Find somebody by name and say hello." />
    </Sample>
    <Sample name="Waiting">
      <Wait text="Loading devices..." />
    </Sample>
    <Sample name="AppLoader">
      <View style={{ height: 96 }}>
        <AppLoader status="Syncing conversations..." />
      </View>
    </Sample>
    <Sample name="AppLoader, compact">
      <AppLoader compact />
    </Sample>
    <Sample name="LoaderAnimation">
      <View style={{ height: 96 }}>
        <LoaderAnimation />
      </View>
    </Sample>
  </>
);

/**
 * The gallery renders the chosen entry without props, so whatever is added here must be a
 * component that needs none.
 */
export const componentTopics = { Headers, Fields, People, Rows, Waiting };
